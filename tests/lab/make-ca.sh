#!/usr/bin/env bash
# make-ca.sh DIR [URL]: a small public-key world for tests, made by openssl.
#
# DIR/NAME.pem and DIR/NAME.key: root, ca (below it), the signers rsa p256 p384 p521 expired revoked pin
# (its key is encrypted, the PIN is 1234), tsa (time stamps) and ocsp (responder).
# DIR/trust.pem: root and ca, for the programs that judge signatures.
# DIR/root.crl, DIR/ca.crl (DER): revocation lists. DIR/ca.db/index.txt: what the responder answers from.
# DIR/store: a certificate store to point $QUILLMARK_STORE at; MY holds the signers in the order above.
# With URL the certificates name URL/root.crl, URL/ca.crl and URL/ocsp.
set -euo pipefail
mkdir -p "$1"
cd "$1"
url=${2:-}
at() { date -u -d "$1" +%Y%m%d%H%M%SZ; }
long_ago=$(at '-60 days') begin=$(at '-30 days') revoked=$(at '-10 days') recently=$(at '-5 days') end=$(at '+3000 days')

{
  for ca in root ca; do
    mkdir -p "$ca.db"
    : >"$ca.db/index.txt"
    echo 01 >"$ca.db/crlnumber"
    cat <<END
[$ca]
database = $ca.db/index.txt
new_certs_dir = $ca.db
crlnumber = $ca.db/crlnumber
certificate = $ca.pem
private_key = $ca.key
rand_serial = yes
unique_subject = no
default_md = sha256
default_crl_days = 1000
policy = any
END
  done
  cat <<END
[any]
countryName = optional
organizationName = optional
commonName = supplied
[authority]
basicConstraints = critical,CA:true
keyUsage = critical,keyCertSign,cRLSign
subjectKeyIdentifier = hash
authorityKeyIdentifier = keyid
${url:+crlDistributionPoints = URI:$url/root.crl}
[signer]
basicConstraints = critical,CA:false
keyUsage = critical,digitalSignature,nonRepudiation,keyEncipherment
subjectKeyIdentifier = hash
authorityKeyIdentifier = keyid
${url:+crlDistributionPoints = URI:$url/ca.crl}
${url:+authorityInfoAccess = OCSP;URI:$url/ocsp}
[stamper]
keyUsage = critical,digitalSignature
extendedKeyUsage = critical,timeStamping
subjectKeyIdentifier = hash
authorityKeyIdentifier = keyid
[responder]
keyUsage = critical,digitalSignature
extendedKeyUsage = OCSPSigning
noCheck = ignored
subjectKeyIdentifier = hash
authorityKeyIdentifier = keyid
[tsa]
serial = $PWD/tsa.serial
signer_cert = $PWD/tsa.pem
signer_key = $PWD/tsa.key
certs = $PWD/ca.pem
signer_digest = sha256
default_policy = 1.3.6.1.4.1.99999.1
digests = sha1,sha256,sha384,sha512,ripemd160
accuracy = secs:1
ess_cert_id_alg = sha256
END
} >openssl.cnf
echo 01 >tsa.serial

request() {  # NAME CN KEYOPTION...
  openssl req -config /dev/null -new -nodes -utf8 -subj "/C=DE/O=Test Lab/CN=$2" -keyout "$1.key" -out "$1.csr" "${@:3}"
}
issue() {  # NAME CA EXTENSIONS BEGIN END
  openssl ca -batch -notext -utf8 -config openssl.cnf -name "$2" -extensions "$3" -startdate "$4" -enddate "$5" \
    -in "$1.csr" -out "$1.pem" "${@:6}"
}
curve() { echo -newkey ec -pkeyopt "ec_paramgen_curve:$1"; }

{
  request rsa 'Test Signer RSA' -newkey rsa:2048 &
  request p256 'Test Prüferin P-256' $(curve P-256) &
  request p384 'Test Signer P-384' $(curve P-384) &
  request p521 'Test Signer P-521' $(curve P-521) &
  for name in root ca expired revoked pin tsa ocsp; do request "$name" "Test ${name^}" $(curve P-256) & done
  wait
  openssl pkcs8 -topk8 -in pin.key -passout pass:1234 -out pin.locked
  mv pin.locked pin.key

  issue root root authority "$long_ago" "$end" -selfsign
  issue ca root authority "$long_ago" "$end"
  for name in rsa p256 p384 p521 revoked pin; do issue "$name" ca signer "$begin" "$end"; done
  issue expired ca signer "$begin" "$recently"
  issue tsa ca stamper "$begin" "$end"
  issue ocsp ca responder "$begin" "$end"

  openssl ca -config openssl.cnf -name ca -revoke revoked.pem
  sed -i "s/^\(R\t[^\t]*\t\)[^\t]*/\1${revoked:2}/" ca.db/index.txt
  for ca in root ca; do
    openssl ca -config openssl.cnf -name $ca -gencrl | openssl crl -outform DER -out $ca.crl
  done
} 2>make-ca.log || { cat make-ca.log >&2; exit 1; }

mkdir -p store/MY store/CA store/ROOT store/ADDRESSBOOK
chmod 700 store/MY
n=0
for name in rsa p256 p384 p521 expired revoked pin; do
  n=$((n + 1))
  (umask 077; cat $name.pem $name.key >store/MY/0$n-$name.pem)
done
cat root.pem ca.pem >trust.pem
cp ca.pem store/CA
cp root.pem store/ROOT

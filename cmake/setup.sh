# Sourced by ./run and ./test: installs what is missing and builds in build/.

as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

# install_packages BLOCK...: the blocks of packages.txt to install, quiet when all is there.
install_packages() {
  local wanted missing=() name
  wanted=$(awk -v blocks=" $* " '/^\[/ {on = index(blocks, " " substr($0, 2, length($0) - 2) " ")}
                                 /^[a-z0-9]/ && on' packages.txt)
  for name in $wanted; do
    dpkg-query -W -f='${Status}' "$name" 2>/dev/null | grep -q 'ok installed' || missing+=("$name")
  done
  [ ${#missing[@]} = 0 ] && return
  echo "Installing ${missing[*]}"
  as_root apt-get update -qq
  as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
}

# build TESTS: ON or OFF.
build() {
  cmake -S . -B build -G Ninja -DCMAKE_BUILD_TYPE=Release -DBUILD_TESTING="$1"
  cmake --build build
}

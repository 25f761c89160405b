-- What the server needs in a PostgreSQL database from which it takes documents.
CREATE TABLE dbinfo (dbversion integer);
INSERT INTO dbinfo VALUES (16);

CREATE SEQUENCE sq_engines START 100;
CREATE TABLE engines (
    id integer PRIMARY KEY, name text, spooldir text, faileddir text, signcertfile text, statusid smallint,
    starttime timestamp, lastruntime timestamp, version varchar(100), batchsigningsupported integer,
    isremotesignengine integer, remotesignconnector text,
    objectstoragetype integer, s3endpoint text, s3accesskey text, s3secretkey text, s3bucket text);

CREATE TABLE tasks (
    id bigint PRIMARY KEY, engineid integer, statusid smallint, token text, localfilename text, filename text,
    reason text, location text, signposfilename text, settingsfile text, digestalgorithm text,
    remotemsg varchar(1024), processresult integer, processed timestamp, batchtoken text, batchsigning integer,
    remotesignlogin text, remotesignpwdata text, remotesignpwsalt text, remotesignemail text,
    remotesignaction integer, remotesigntan text, remotesigntansalt text, remotesignprocessid text,
    remotesignprocessmode integer, remotesignprocessurl text, remotesignhashalgo text,
    remotesignhashhexstr text, remotesignusersessionsalt text, remotesignusersessioncontent text);
CREATE INDEX ON tasks (engineid, statusid, id);

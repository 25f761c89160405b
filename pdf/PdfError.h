#pragma once

// What functions answer that do not answer 0. Logs and callers know the numbers, so they stay as they are.
namespace PdfError {

// The document
constexpr int unreadable = -1001;    // or empty
constexpr int badStructure = -1004;  // page tree, form or one of their lists missing or damaged
constexpr int badMetadata = -1009;
constexpr int tooLarge = -1013;
constexpr int outOfMemory = -1014;
constexpr int damaged = -1018;
constexpr int encrypted = -1021;
constexpr int noPdf = -1029;
constexpr int noCatalog = -1060;       // the trailer names none
constexpr int missingCatalog = -1061;  // the one that it names is not there, or damaged

// What is asked for
constexpr int tooLong = -1007;  // a path or a text with more than 256 characters
constexpr int badArgument = -1008;

// Signatures that a document carries
constexpr int noSuchSignature = -1;
constexpr int badRanges = -22;  // the signed bytes would lie outside the file
constexpr int noSignatures = -113;
constexpr int emptyContents = -114;  // the room was reserved and never filled
constexpr int badContents = -115;
constexpr int noPkcs1Value = -117;
constexpr int noCertificate = -118;

// Signing and form fields
constexpr int widgetOutsidePage = -1022;
constexpr int notWritten = -1023;  // or a signature value that is longer than its room
constexpr int missingAnnotation = -1024;
constexpr int otherSignature = -1035;  // a value that was not made for this file
constexpr int fieldOutsidePage = -1027;
constexpr int badPicture = -1028;
constexpr int noPageCount = -1030;
constexpr int noPages = -1033;
constexpr int sameFieldNames = -1034;
constexpr int noPageSize = -1050;
constexpr int locked = -1082;  // by an older signature
constexpr int badBackground = -1083;

// Embedding a file
constexpr int unreadableFile = -1171;
constexpr int emptyFile = -1172;
constexpr int unknownKindOfFile = -1173;

// Searching a text
constexpr int damagedPage = -1200;
constexpr int compositeFont = -1201;  // the page's first font has more than 256 characters

// Portfolios
constexpr int noCollectionPath = -1300;
constexpr int noItems = -1301;
constexpr int itemWithoutName = -1302;
constexpr int unknownKindOfItem = -1303;
constexpr int notOneActiveItem = -1304;
constexpr int unreadableItem = -1305;
constexpr int notOneCover = -1306;
constexpr int linearizedCover = -1307;
constexpr int noCollection = -1308;  // a cover above version 1.4, or an output that cannot be written

// Security store
constexpr int noInputPath = -1400;
constexpr int noOutputPath = -1401;
constexpr int unreadableInput = -1403;
constexpr int outputExists = -1404;
constexpr int outputNotWritten = -1406;
constexpr int badStore = -1413;

}

#pragma once

// Settings of the whole process. A host sets the mode before it builds its ApplicationContext, because the
// mode chooses the name of the configuration file.
struct CSetup {
    enum Mode { Desktop = 1, Reduced = 2, Service = 4 };
    static inline int APPLICATION_MODE = Desktop;

    static constexpr const char* szVersion = "2.2.10.3";

    // The kinds of engine that a program offers for configuration.
    static inline bool USE_FILESTORE = true, USE_KOFAX = true, USE_KOFAX_XML = true, USE_KODAK = true,
                       USE_NETWORKCONN = true, USE_SOAP = true, USE_SMTP = true, USE_QMPRO = true;

    // Names of the error texts in older installations; the core reads ERRORCODES-DE.xml and its siblings.
    static constexpr const char *ERROR_CAT_GERMAN = "errorcodes-de.xml",
                                *ERROR_CAT_ENGLISH = "errorcodes-en.xml",
                                *ERROR_CAT_ESPANOL = "errorcodes-es.xml",
                                *ERROR_CAT_SVENSKA = "errorcodes-sv.xml";
};

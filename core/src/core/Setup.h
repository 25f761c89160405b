#pragma once

// Settings of the whole process. A host sets the mode before it builds its ApplicationContext, because the
// mode chooses the name of the configuration file.
struct CSetup {
    enum Mode { Desktop = 1, Reduced = 2, Service = 4 };
    static inline int APPLICATION_MODE = Desktop;
};

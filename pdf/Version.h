#pragma once

// A macro, so that it can be joined to other literals.
#define CORDELPDF_VERSION "2.4.4.53"

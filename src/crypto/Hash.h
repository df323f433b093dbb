// The hashes that the protocols of this system use.
#pragma once

#include "crypto/Md5.h"
#include "crypto/Sha1.h"
#include "crypto/Sha2.h"

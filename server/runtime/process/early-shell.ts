// Loaded first in a release, because forking gets slower the more memory the server uses.

import { prepareShells } from "#server/runtime/process/resident-shell.ts"

prepareShells()

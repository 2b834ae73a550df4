// Loaded before the rest of a release: what is forked later costs more.

import { prepareShells } from "#server/runtime/process/resident-shell.ts"

prepareShells()

// JavaScript, so that Node loads its type stripper only for scripts that it has not kept compiled.

import { enableCompileCache } from "node:module"

enableCompileCache()
await import("#scripts/start.ts")

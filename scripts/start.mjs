// JavaScript instead of TypeScript, so that a start with cached code doesn't have to load Node's type stripper.

import { enableCompileCache } from "node:module"

enableCompileCache()
await import("#scripts/start.ts")

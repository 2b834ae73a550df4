import { join } from "node:path"
import { build } from "vite"
import { removeOldFiles } from "#scripts/build/old-files.ts"

// Tests run the build with their own NODE_ENV.
process.env["NODE_ENV"] = "production"
const startedAt = Date.now()
await build({
  configFile: join(import.meta.dirname, "../../vite.config.ts"),
  // Node can load the settings directly. Bundling them first would be slower, and print the timings of the bundler.
  configLoader: "native",
  logLevel: "warn",
  build: { rolldownOptions: { checks: { bundlerTimings: false } } }
})
removeOldFiles(join(import.meta.dirname, "../../dist/renderer"), startedAt)

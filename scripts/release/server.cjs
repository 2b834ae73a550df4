// Loads a release. Compiling is a third of a start, so the compiled functions of an earlier run lie beside the bundle.
// Node's own cache would hold only the outermost ones: it is made before anything has run.

const { existsSync, readFileSync, renameSync, writeFileSync } = require("node:fs")
const { join } = require("node:path")
const { Script } = require("node:vm")

// The bundle's name follows from its content, so the cache can't be that of another one.
const bundle = join(__dirname, require("./package.json").bundle)
const cache = `${bundle}.cache`

const script = new Script(readFileSync(bundle, "utf8"), {
  filename: bundle,
  cachedData: existsSync(cache) ? readFileSync(cache) : undefined
})

// There is none, or it is that of another Node.
if (script.cachedDataRejected !== false) {
  process.once("exit", () => {
    try {
      writeFileSync(`${cache}.${process.pid}`, script.createCachedData())
      renameSync(`${cache}.${process.pid}`, cache)
    } catch {
      // In a folder that can't be written, the program only starts later.
    }
  })
}

// A script can't import, and plugins are modules.
script.runInThisContext()(exports, require, bundle, __dirname, (specifier) => import(specifier))

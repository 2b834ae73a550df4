// Loads a release. Compiling is a third of a start, so the compiled functions of an earlier run lie beside each file.
// Node's own cache would hold only the outermost ones: it is made before anything has run.

const { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } = require("node:fs")
const { homedir } = require("node:os")
const { join } = require("node:path")
const { Script } = require("node:vm")

const loaded = new Map()

// The build has compiled for Node. Electron needs caches of its own, and that of another kind of process can abort it.
const cacheFolder = process.versions.electron
  ? join(
      process.env.XDG_CACHE_HOME || join(homedir(), ".cache"),
      "kestrune",
      "code",
      `${process.versions.v8}-${process.type}`
    )
  : join(__dirname, "bundle")

/** What the bundled files have for `require`. Their names follow from their content, so no cache is another one's. */
function load(name) {
  if (!name.startsWith("./")) return require(name)
  if (loaded.has(name)) return loaded.get(name).exports
  const filename = join(__dirname, "bundle", name)
  const cache = join(cacheFolder, `${name}.cache`)
  const cachedData = existsSync(cache) ? readFileSync(cache) : undefined
  const script = new Script(readFileSync(filename, "utf8"), { filename, cachedData })
  // There is none, or it is that of another Node.
  if (script.cachedDataRejected !== false) uncached.set(cache, script)

  const module = { exports: {} }
  loaded.set(name, module)
  // A script can't import, and plugins are modules.
  script.runInThisContext()(module, module.exports, load, filename, __dirname, (specifier) => import(specifier))
  return module.exports
}

const uncached = new Map()

process.once("exit", () => {
  try {
    if (uncached.size > 0) mkdirSync(cacheFolder, { recursive: true })
    for (const [cache, script] of uncached) {
      writeFileSync(`${cache}.${process.pid}`, script.createCachedData())
      renameSync(`${cache}.${process.pid}`, cache)
    }
  } catch {
    // In a folder that can't be written, the program only starts later.
  }
})

/** Nothing of the server runs before it is called for, so the environment can still be set. */
const server = () => load(`./${require("./package.json").bundle}`)

exports.listen = async (options) => server().listen(options)
exports.main = () => server().main()

// Loads a release. Compiling takes a third of the start, so the code that an earlier run has compiled is cached beside
// each file. Node's own cache would contain only the outermost functions, because it is created before anything has
// run.

const { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } = require("node:fs")
const { homedir } = require("node:os")
const { join } = require("node:path")
const { Script } = require("node:vm")

const loaded = new Map()

// The build fills the cache for Node. Electron needs separate caches, and one of another process type can crash it.
const cacheFolder = process.versions.electron
  ? join(
      process.env.XDG_CACHE_HOME || join(homedir(), ".cache"),
      "kestrune",
      "code",
      `${process.versions.v8}-${process.type}`
    )
  : join(__dirname, "bundle")

/**
 * The `require` of the bundled files. Their names contain a hash of their content, so a cache can't belong to another
 * version.
 */
function load(name) {
  if (!name.startsWith("./")) return require(name)
  if (loaded.has(name)) return loaded.get(name).exports
  const filename = join(__dirname, "bundle", name)
  const run = compile(filename, join(cacheFolder, `${name}.cache`))
  // An object without a prototype takes hundreds of exports faster.
  const module = { exports: Object.create(null) }
  loaded.set(name, module)
  // A script can't use `import` by itself, but plugins are ES modules.
  run(module, module.exports, load, filename, __dirname, (specifier) => import(specifier))
  return module.exports
}

/** This is a function of its own so that the memory of `cachedData` can be freed while the script runs. */
function compile(filename, cache) {
  const cachedData = existsSync(cache) ? readFileSync(cache) : undefined
  const script = new Script(readFileSync(filename, "utf8"), { filename, cachedData })
  // There is no cache, or it belongs to another version of Node.
  if (script.cachedDataRejected !== false) uncached.set(cache, script)
  return script.runInThisContext()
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
    // If the folder can't be written, later starts are only slower.
  }
})

/** Loads the server on first use, so that callers can still set the environment. */
function server() {
  const { early, bundle } = require("./package.json")
  load(`./${early}`)
  return load(`./${bundle}`)
}

exports.listen = async (options) => server().listen(options)
exports.main = () => server().main()

// Names the binaries that are missing for one of the computers that the program is for. Part of `.ci/run`, before
// anything is installed.

import { execFile } from "node:child_process"
import { readFileSync } from "node:fs"
import { isFor, nodePackages } from "../platforms.mjs"

const platforms = Object.keys(nodePackages)
const { packages } = JSON.parse(readFileSync("package-lock.json", "utf8"))

const missing = [...Object.entries(packages).flatMap(missingFor), ...(await missingNodes())]
if (missing.length > 0) console.error(missing.join("\n"))
process.exitCode = missing.length === 0 ? 0 : 1

/** A package has its binaries in optional packages, and npm locks only those that were published. */
function missingFor([path, { optionalDependencies = {} }]) {
  const names = Object.keys(optionalDependencies)
  const unpublished = names.filter((name) => !Object.keys(packages).some((at) => at.endsWith(`node_modules/${name}`)))
  const binaries = names.flatMap((name) => packages[`node_modules/${name}`] ?? [])
  // Some packages need a binary only on a single system.
  const isForAll = ["darwin", "linux", "win32"].every((system) => binaries.some(({ os }) => os?.includes(system)))
  const uncovered = platforms.filter((platform) => isForAll && !binaries.some((entry) => isFor(entry, platform)))
  return [
    ...unpublished.map((name) => `${path}: ${name}@${optionalDependencies[name]} was not published`),
    ...uncovered.map((platform) => `${path}: no binary for ${platform}`)
  ]
}

/** The lock file doesn't list the packages with Node's binaries, because `node` installs them by a script. */
async function missingNodes() {
  const names = Object.values(nodePackages).map((name) => `${name}@${packages["node_modules/node"].version}`)
  const published = await Promise.all(names.map(isPublished))
  return names.filter((_, index) => !published[index]).map((name) => `node: ${name} was not published`)
}

/** If npm can't tell, a message says so, and the package counts as published. */
function isPublished(name) {
  const args = ["view", name, "version", "--json", "--fetch-retries=1", "--fetch-timeout=20000"]
  return new Promise((resolve) =>
    execFile("npm", args, (error, answer, complaint) => {
      if (!error || answer.includes("E404")) return resolve(!error && answer.trim() !== "")
      console.error(`${name} was not checked: ${complaint.split("\n", 1)[0]}`)
      resolve(true)
    })
  )
}

// Files that are not watched: generated ones, and those for which the system would ask the user for permission.

import { join } from "node:path"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"

const words = (text: string) => text.trim().split(/\s+/)

const patterns = words(`
  **/*.swp **/*.swo **/*.pyc **/.DS_Store **/Thumbs.db **/logs/** **/tmp/** **/temp/** **/*.log **/coverage/**
  **/.nyc_output/**`)

/** The temporary names of files that the server is writing. */
export const ownTemporaryFiles = "**/.kestrune-????????-*"

/** Ignored only at the top of the watched folder. */
const folders = words(`
  node_modules bower_components .pnpm-store vendor .npm dist build out .next target bin obj .git .svn .hg .vscode .idea
  .turbo .output desktop .sst .cache .webkit-cache __pycache__ .pytest_cache mypy_cache .history .gradle`)

function protectedPaths(platform: NodeJS.Platform): readonly string[] {
  const inHome = (names: readonly string[], folder = "") => names.map((name) => join(Path.home, folder, name))
  if (platform === "win32") return inHome(words("AppData Downloads Desktop Documents Pictures Music Videos OneDrive"))
  if (platform !== "darwin") return []
  return [
    ...inHome(words("Music Pictures Movies Downloads Desktop Documents Public Applications Library")),
    ...inHome(
      words("Calendars Mail Messages Safari Cookies PersonalizationPortrait Metadata/CoreSpotlight Suggestions"),
      "Library"
    ),
    ...inHome(["AddressBook", "com.apple.TCC"], "Library/Application Support"),
    ...words("/.DocumentRevisions-V100 /.Spotlight-V100 /.Trashes /.fseventsd")
  ]
}

/** Returns all ignored paths. A protected folder is watched if the user has opened it. */
export const ignoreList = (directory: string, configured: readonly string[], platform = process.platform) => [
  ...patterns,
  ownTemporaryFiles,
  ...folders,
  ...configured,
  ...protectedPaths(platform).filter((path) => path !== directory && contains(directory, path))
]

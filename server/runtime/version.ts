import { release } from "#common/release.ts"
import packageFile from "../../package.json" with { type: "json" }

export const version = packageFile.version

/** Releases of other channels keep a database of their own. */
export const channel = release?.channel ?? "latest"

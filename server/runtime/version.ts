import { release } from "#common/release.ts"
import packageFile from "../../package.json" with { type: "json" }

export const version = packageFile.version

/** The release channel. Each one has its own database. */
export const channel = release?.channel ?? "latest"

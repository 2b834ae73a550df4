// Reads the texts that configure this server: settings, definitions and instructions. Anyone can have written them.

import { Effect } from "effect"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import type { FSUtil } from "#server/runtime/file/file-util.ts"

/** A larger file is data, and parsing it would block the server. */
const maxBytes = 2 * 1024 * 1024

export const readSettingsText = (fs: FSUtil["Service"], path: string) =>
  Effect.map(fs.readFile(path, { maxBytes }), decodeAnyEncoding)

import { encodingOf } from "#desktop/cloud/import/sheet/csv.ts"

export const plainText = (bytes: Uint8Array) => new TextDecoder(encodingOf(bytes)).decode(bytes)

// Collects settings that were lost in the conversion from the second generation to the first.

import { isDeepStrictEqual } from "node:util"
import { Option, Schema } from "effect"

export type SettingPath = readonly string[]

export interface LoweringDiagnostic {
  readonly kind: keyof typeof messages
  readonly path: SettingPath
  readonly message: string
}

const messages = {
  invalid: "Native setting could not be lowered because it is malformed",
  unsupported: "Native setting has no effect in this runtime",
  conflict: "Native setting is overruled by a first-generation setting"
}

export type Report = ReturnType<typeof makeReport>

export function makeReport() {
  const diagnostics: LoweringDiagnostic[] = []
  const addDiagnostic = (kind: LoweringDiagnostic["kind"], path: SettingPath) =>
    void diagnostics.push({ kind, path, message: messages[kind] })
  return {
    diagnostics,
    unsupported: (path: SettingPath) => addDiagnostic("unsupported", path),
    conflict: (path: SettingPath) => addDiagnostic("conflict", path),
    /** Returns undefined if the value is missing or invalid. */
    decodeValue: <A>(schema: Schema.Decoder<A>, value: unknown, path: SettingPath) =>
      value === undefined
        ? undefined
        : Option.getOrElse(Schema.decodeUnknownOption(schema)(value), () => addDiagnostic("invalid", path)),
    /** Prefers the value of the first generation's key, and reports a conflict. */
    preferLegacy: (legacy: unknown, native: unknown, path: SettingPath) => {
      if (legacy === undefined) return native
      if (native !== undefined && !isDeepStrictEqual(legacy, native)) addDiagnostic("conflict", path)
      return legacy
    }
  }
}

import { Context, Effect, Layer } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface Diagnostic {
  readonly range: { readonly start: { readonly line: number; readonly character: number } }
  /** 1 is an error, 4 a hint. */
  readonly severity?: number
  readonly message: string
}

/** By the path of their file. */
export type Diagnostics = Readonly<Record<string, ReadonlyArray<Diagnostic>>>

/** Language servers. There are none yet. */
export class LSP extends Context.Service<
  LSP,
  {
    /** Opens or refreshes a file in the servers that know its kind; with "document" its diagnostics are read next. */
    readonly touchFile: (path: string, mode?: "document") => Effect.Effect<void>
    readonly diagnostics: () => Effect.Effect<Diagnostics>
  }
>()("@kestrune/LSP") {
  static readonly layer = Layer.succeed(LSP, { touchFile: () => Effect.void, diagnostics: () => Effect.succeed({}) })
  static readonly node = LayerNode.make({ service: LSP, layer: LSP.layer })
}

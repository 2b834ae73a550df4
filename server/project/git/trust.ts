// Lets git run the programs that a repository configures, once the user has agreed to them.

import { Effect, Layer } from "effect"
import { Trust } from "#server/config/trust/trust.ts"
import { trustRepositories } from "#server/project/git/programs.ts"
import { heldInRepository } from "#server/project/git/run.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const layer = Layer.effectDiscard(
  Effect.gen(function* () {
    const trust = yield* Trust
    yield* trustRepositories(trust.isTrusted)
    yield* trust.findOtherPrograms((directory) =>
      heldInRepository(directory).pipe(
        Effect.map((lines) => lines.map((line) => ({ kind: "git" as const, detail: line, value: line }))),
        Effect.catch(({ message }) =>
          Effect.as(Effect.logWarning("git programs not listed", { directory, message }), [])
        )
      )
    )
  })
)

export const gitTrust = LayerNode.makeGlobalNode({ name: "GitTrust", layer, dependencies: [Trust.node] })

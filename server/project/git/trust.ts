// Lets git run the programs that a repository configures, once the user has agreed to them.

import { join } from "node:path"
import { Effect, Layer } from "effect"
import { identifySetting } from "#server/config/trust/identify.ts"
import { Trust } from "#server/config/trust/trust.ts"
import type { WithheldSetting } from "#server/config/trust/withhold.ts"
import { type GitProgram, trustRepositories } from "#server/project/git/programs.ts"
import { programsInRepository } from "#server/project/git/run.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const layer = Layer.effectDiscard(
  Effect.gen(function* () {
    const trust = yield* Trust
    yield* trustRepositories({
      isTrusted: trust.isTrusted,
      agreed: Effect.fnUntraced(function* (programs) {
        const isAgreed = yield* trust.settingCheck
        return yield* Effect.filter(programs, (program) => Effect.map(identifyProgram(program), isAgreed))
      })
    })
    yield* trust.setProgramFinder((directory) =>
      programsInRepository(directory).pipe(
        Effect.map((programs) => programs.map(toSetting)),
        Effect.catch(({ message }) =>
          Effect.as(Effect.logWarning("git programs not listed", { directory, message }), [])
        )
      )
    )
  })
)

/** Identifies a program by its setting and the files that it names. */
export const identifyProgram = (program: GitProgram) =>
  identifySetting(toSetting(program), join(program.root, ".git"), { directory: program.root, root: program.root })

const toSetting = ({ detail, value, isAsked }: GitProgram): WithheldSetting => ({
  kind: "git",
  detail,
  value,
  isOnlyListed: !isAsked
})

export const gitTrust = LayerNode.makeGlobalNode({ name: "GitTrust", layer, dependencies: [Trust.node] })

// To which folders' settings the user has agreed. It is kept in the server's own data, where no folder can write it.

import { Clock, Context, Effect, Layer, Schema } from "effect"
import type { Statement } from "effect/sql"
import {
  agreedFor,
  agreedIn,
  agreedPrograms,
  type Agreement,
  covers,
  type FolderSetting,
  joined,
  type OpenFolder,
  programId,
  programKinds,
  reaches
} from "#server/config/trust/agreement.ts"
import type { Withheld } from "#server/config/trust/withhold.ts"
import { Database } from "#server/runtime/database/database.ts"
import { foldersUp } from "#server/runtime/file/file-util.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Flag } from "#server/runtime/flag.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Trust extends Context.Service<
  Trust,
  {
    /**
     * Whether what a folder brings may run. It needs no open instance. Of a repository, ask for the root of its working
     * tree.
     */
    readonly isTrusted: (directory: string) => Effect.Effect<boolean>
    /** What else would run something in an open folder, beside its settings. */
    readonly otherPrograms: (root: string) => Effect.Effect<readonly Withheld[]>
    readonly findOtherPrograms: (find: (root: string) => Effect.Effect<readonly Withheld[]>) => Effect.Effect<void>
    /** Whether these settings of a folder may all take effect. What it holds now is what its trust speaks of later. */
    readonly review: (folder: OpenFolder, settings: readonly FolderSetting[]) => Effect.Effect<boolean>
    /** Tells which of the user's language servers and formatters may run what the folder brings for them. */
    readonly programs: (folder: OpenFolder) => Effect.Effect<ReturnType<typeof agreedPrograms>>
    readonly agree: (folder: OpenFolder, settings: readonly FolderSetting[]) => Effect.Effect<void>
    /** For what the user writes into a folder through the server. The rest of the folder becomes no more trusted. */
    readonly agreeToOwn: (directory: string, settings: readonly FolderSetting[]) => Effect.Effect<void>
    /** A checkout that the server makes of a trusted folder is trusted too. */
    readonly inherit: (checkout: { readonly from: string; readonly to: string }) => Effect.Effect<void>
  }
>()("@kestrune/Trust") {
  static readonly layer = Layer.effect(Trust, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: Trust,
    layer: Trust.layer,
    dependencies: [Database.node]
  })
}

const Ids = Schema.NullOr(Schema.fromJsonString(Schema.Array(Schema.String)))
const Rows = Schema.Array(
  Schema.Struct({ directory: Schema.String, reach: Schema.Literals(reaches), settings: Ids, inherited: Ids })
)
const decodeRows = Schema.decodeUnknownEffect(Rows)

function* make() {
  const { db } = yield* Database
  /** What was new when a folder was last looked at. */
  const waiting = new Map<string, readonly FolderSetting[]>()
  let otherPrograms = (_root: string): Effect.Effect<readonly Withheld[]> => Effect.succeed([])

  const read = (condition: Statement.Fragment) =>
    db`SELECT directory, reach, settings, inherited FROM trusted_folder WHERE ${condition}`.pipe(
      Effect.flatMap(decodeRows),
      Effect.map((rows) =>
        rows.map(({ settings, inherited, ...row }): Agreement => ({
          ...row,
          ...(settings && { settings }),
          ...(inherited && { inherited })
        }))
      ),
      Effect.orDie
    )
  const agreements = read(db`1`)

  const add = (added: Agreement) =>
    Effect.gen(function* () {
      const known = (yield* agreements).find(({ directory }) => directory === added.directory)
      const { directory, reach, settings, inherited } = known === undefined ? added : joined(known, added)
      const isSame = known?.reach === reach && known.settings?.length === settings?.length
      if (isSame && added.inherited === undefined) return
      const row = { directory, reach, settings: toColumn(settings), inherited: toColumn(inherited) }
      yield* db`INSERT OR REPLACE INTO trusted_folder ${db.insert({ ...row, time_created: yield* Clock.currentTimeMillis })}`
    }).pipe(db.withTransaction, Effect.orDie)

  const addAll = Effect.fnUntraced(function* (
    { directory, root }: OpenFolder,
    reach: Agreement["reach"],
    settings: readonly FolderSetting[]
  ) {
    yield* add({ directory, reach, settings: settings.map(({ id }) => id) })
    if (root !== directory) yield* add({ directory: root, reach })
  })

  const isTrusted = Effect.fn("Trust.isTrusted")(function* (directory: string) {
    if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG) return false
    if (Flag.KESTRUNE_PROJECT_TRUST) return true
    const folder = { directory, root: directory }
    // Every start of git asks this, so the rest of the table is read only for a folder that has something new.
    const above = yield* read(db.in("directory", foldersUp(directory)))
    if (!above.some((agreement) => covers(agreement, folder))) return false
    const added = [...waiting.values()].flat().filter((setting) => setting.folder === directory)
    if (added.length === 0) return true
    return added.every(agreedIn(folder, yield* agreements))
  })

  return Trust.of({
    isTrusted,
    otherPrograms: (root) => otherPrograms(root),
    findOtherPrograms: (find) => Effect.sync(() => void (otherPrograms = find)),

    review: Effect.fn("Trust.review")(function* (folder, settings) {
      if (Flag.KESTRUNE_PROJECT_TRUST) return true
      const known = yield* agreements
      const isAgreed = agreedIn(folder, known)
      const added = settings.filter((setting) => !isAgreed(setting))
      waiting.set(folder.directory, added)
      if (added.length > 0) return false
      const covering = known.filter((agreement) => covers(agreement, folder))
      if (covering.length === 0) return true
      // Nobody has looked at it yet: it is from before there was this question, or a checkout of another folder.
      const unseen = covering.filter(({ reach, settings }) => reach === "project" && settings === undefined)
      const programs = unseen.flatMap(({ inherited }) => inherited ?? programKinds.map((kind) => programId(kind)))
      yield* addAll(folder, "project", [...settings, ...programs.map((id) => ({ id, folder: folder.root }))])
      return true
    }),

    programs: Effect.fn("Trust.programs")(function* (folder) {
      if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG) return () => false
      return Flag.KESTRUNE_PROJECT_TRUST ? () => true : agreedPrograms(folder, yield* agreements)
    }),

    agree: (folder, settings) => addAll(folder, "below", settings),
    agreeToOwn: (directory, settings) => add({ directory, reach: "settings", settings: settings.map(({ id }) => id) }),

    inherit: Effect.fn("Trust.inherit")(function* ({ from, to }) {
      if (!(yield* isTrusted(from))) return
      const directory = yield* Effect.promise(() => realPath(to).catch(() => to))
      const inherited = agreedFor({ directory: from, root: from }, yield* agreements)
      yield* add({ directory, reach: "project", inherited })
    })
  })
}

const toColumn = (ids: readonly string[] | undefined) => (ids === undefined ? null : JSON.stringify(ids))

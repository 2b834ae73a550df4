// Stores the user's agreements to the settings of folders. They are kept in the server's database, where no project can
// write them.

import { Clock, Context, Effect, Layer, Schema } from "effect"
import type { Statement } from "effect/sql"
import {
  agreedSettings,
  type Agreement,
  covers,
  type FolderSetting,
  makeProgramCheck,
  makeSettingCheck,
  mergeAgreements,
  type OpenFolder,
  programId,
  programKinds,
  reachLevels
} from "#server/config/trust/agreement.ts"
import type { WithheldSetting } from "#server/config/trust/withhold.ts"
import { Database } from "#server/runtime/database/database.ts"
import { foldersUp } from "#server/runtime/file/file-util.ts"
import { realPath } from "#server/runtime/file/real-path.ts"
import { Flag } from "#server/runtime/flag.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class Trust extends Context.Service<
  Trust,
  {
    /**
     * Whether programs from a folder may run. This works without an open instance. For a repository, pass the root of
     * its working tree.
     */
    readonly isTrusted: (directory: string) => Effect.Effect<boolean>
    /** Returns a function that tells whether the user has agreed to exactly this setting. */
    readonly settingCheck: Effect.Effect<(setting: Pick<FolderSetting, "id">) => boolean>
    /** Other programs that would run in a folder, besides those of its settings. */
    readonly findOtherPrograms: (root: string) => Effect.Effect<readonly WithheldSetting[]>
    readonly setProgramFinder: (
      find: (root: string) => Effect.Effect<readonly WithheldSetting[]>
    ) => Effect.Effect<void>
    /**
     * Whether all these settings may take effect. Later calls of `isTrusted` refer to the state that was reviewed last.
     */
    readonly review: (folder: OpenFolder, settings: readonly FolderSetting[]) => Effect.Effect<boolean>
    /**
     * Returns a function that tells which of the user's language servers and formatters may run programs from the
     * folder.
     */
    readonly programCheck: (folder: OpenFolder) => Effect.Effect<ReturnType<typeof makeProgramCheck>>
    readonly agree: (folder: OpenFolder, settings: readonly FolderSetting[]) => Effect.Effect<void>
    /** Records settings that the user writes through the server. This doesn't affect other settings of the folder. */
    readonly agreeToOwnSettings: (directory: string, settings: readonly FolderSetting[]) => Effect.Effect<void>
    /** Extends the agreement for a folder to a worktree that the server creates from it. */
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
  Schema.Struct({ directory: Schema.String, reach: Schema.Literals(reachLevels), settings: Ids, inherited: Ids })
)
const decodeRows = Schema.decodeUnknownEffect(Rows)

function* make() {
  const { db } = yield* Database
  /** The settings without an agreement that each folder had when it was last reviewed. */
  const newSettings = new Map<string, readonly FolderSetting[]>()
  let findPrograms = (_root: string): Effect.Effect<readonly WithheldSetting[]> => Effect.succeed([])

  const readAgreements = (condition: Statement.Fragment) =>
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
  const agreements = readAgreements(db`1`)

  const addAgreement = (added: Agreement) =>
    Effect.gen(function* () {
      const existing = (yield* agreements).find(({ directory }) => directory === added.directory)
      const { directory, reach, settings, inherited } =
        existing === undefined ? added : mergeAgreements(existing, added)
      const isSame = existing?.reach === reach && existing.settings?.length === settings?.length
      if (isSame && added.inherited === undefined) return
      const row = { directory, reach, settings: toColumn(settings), inherited: toColumn(inherited) }
      yield* db`INSERT OR REPLACE INTO trusted_folder ${db.insert({ ...row, time_created: yield* Clock.currentTimeMillis })}`
    }).pipe(db.withTransaction, Effect.orDie)

  const agreeToFolder = Effect.fnUntraced(function* (
    { directory, root }: OpenFolder,
    reach: Agreement["reach"],
    settings: readonly FolderSetting[]
  ) {
    yield* addAgreement({ directory, reach, settings: settings.map(({ id }) => id) })
    if (root !== directory) yield* addAgreement({ directory: root, reach })
  })

  const isTrusted = Effect.fn("Trust.isTrusted")(function* (directory: string) {
    if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG) return false
    if (Flag.KESTRUNE_PROJECT_TRUST) return true
    const folder = { directory, root: directory }
    // Every start of git calls this, so the whole table is only read if the folder has new settings.
    const relevantAgreements = yield* readAgreements(db.in("directory", foldersUp(directory)))
    if (!relevantAgreements.some((agreement) => covers(agreement, folder))) return false
    const added = [...newSettings.values()].flat().filter((setting) => setting.folder === directory)
    if (added.length === 0) return true
    return added.every(makeSettingCheck(folder, yield* agreements))
  })

  return Trust.of({
    isTrusted,
    settingCheck: Effect.gen(function* () {
      if (Flag.KESTRUNE_PROJECT_TRUST) return () => true
      const agreedIds = new Set((yield* agreements).flatMap(({ settings = [] }) => settings))
      return ({ id }: Pick<FolderSetting, "id">) => agreedIds.has(id)
    }),
    findOtherPrograms: (root) => findPrograms(root),
    setProgramFinder: (find) => Effect.sync(() => void (findPrograms = find)),

    review: Effect.fn("Trust.review")(function* (folder, settings) {
      if (Flag.KESTRUNE_PROJECT_TRUST) return true
      const allAgreements = yield* agreements
      const isAgreed = makeSettingCheck(folder, allAgreements)
      const added = settings.filter((setting) => !setting.isOnlyListed && !isAgreed(setting))
      newSettings.set(folder.directory, added)
      if (added.length > 0) return false
      const coveringAgreements = allAgreements.filter((agreement) => covers(agreement, folder))
      if (coveringAgreements.length === 0) return true
      // The folder was never reviewed: it was used before the server asked for agreements, or it is a worktree of
      // another folder.
      const unreviewed = coveringAgreements.filter(
        ({ reach, settings }) => reach === "project" && settings === undefined
      )
      const programs = unreviewed.flatMap(({ inherited }) => inherited ?? programKinds.map((kind) => programId(kind)))
      const isOlderThanReviews = unreviewed.some(({ inherited }) => inherited === undefined)
      const acceptedSettings = settings.filter(({ isOnlyListed }) => !isOnlyListed || isOlderThanReviews)
      yield* agreeToFolder(folder, "project", [
        ...acceptedSettings,
        ...programs.map((id) => ({ id, folder: folder.root }))
      ])
      return true
    }),

    programCheck: Effect.fn("Trust.programs")(function* (folder) {
      if (Flag.KESTRUNE_DISABLE_PROJECT_CONFIG) return () => false
      return Flag.KESTRUNE_PROJECT_TRUST ? () => true : makeProgramCheck(folder, yield* agreements)
    }),

    agree: (folder, settings) => agreeToFolder(folder, "below", settings),
    agreeToOwnSettings: (directory, settings) =>
      addAgreement({ directory, reach: "settings", settings: settings.map(({ id }) => id) }),

    inherit: Effect.fn("Trust.inherit")(function* ({ from, to }) {
      if (!(yield* isTrusted(from))) return
      const directory = yield* Effect.promise(() => realPath(to).catch(() => to))
      const inherited = agreedSettings({ directory: from, root: from }, yield* agreements)
      yield* addAgreement({ directory, reach: "project", inherited })
    })
  })
}

const toColumn = (ids: readonly string[] | undefined) => (ids === undefined ? null : JSON.stringify(ids))

// Summarises which files a turn has changed, and stores that on the user's message.

import { isDeepStrictEqual } from "node:util"
import { Context, Effect, Layer } from "effect"
import { Event } from "#common/records/event.ts"
import type { Part, StoredMessage } from "#common/records/message.ts"
import type { FileDiff } from "#common/records/session.ts"
import { Config } from "#server/config/config.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { unquoteGitPath } from "#server/project/git/name.ts"
import { Snapshot } from "#server/project/snapshot/snapshot.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { lacksRecord } from "#server/session/changes/step-record.ts"
import { withSubagents } from "#server/session/subagent-messages.ts"

/** Identifies a turn by the user's message that started it. */
export interface Turn {
  readonly sessionID: string
  readonly messageID: string
}

type Diffs = Effect.Effect<readonly FileDiff[]>

export class SessionSummary extends Context.Service<
  SessionSummary,
  {
    /**
     * Calculates the changes of a turn again, and clears the totals that a revert has left on the session. Stores no
     * summary if the changes are unknown.
     */
    readonly summarize: (turn: Turn) => Effect.Effect<void>
    /** Returns the stored changes of a turn, or an empty list if there is no such turn. */
    readonly diff: (input: { readonly sessionID: string; readonly messageID?: string }) => Diffs
    /** Returns what the steps of the messages have changed, from before the first to after the last. */
    readonly computeDiff: (input: { readonly messages: readonly StoredMessage[] }) => Diffs
  }
>()("@kestrune/SessionSummary") {
  static readonly layer = Layer.effect(SessionSummary, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionSummary,
    layer: SessionSummary.layer,
    dependencies: [Config.node, EventV2Bridge.node, MessageV2.node, Session.node, Snapshot.node]
  })
}

function* make() {
  const config = yield* Config
  const events = yield* EventV2Bridge
  const history = yield* MessageV2
  const sessions = yield* Session
  const snapshots = yield* Snapshot
  // Prevents an older summary from being stored last.
  const mutex = KeyedMutex.makeUnsafe<string>()

  /** Leaves out files that no step lists, because the user changed them between the steps. */
  const computeDiff = Effect.fn("SessionSummary.computeDiff")(function* (input: {
    readonly messages: readonly StoredMessage[]
  }) {
    const patches = patchesOf(input.messages)
    const from = patches[0]?.hash
    // Parallel subagents end in any order.
    const to = patches.reduce((last, patch) => (endOf(patch) < endOf(last) ? last : patch), patches[0]!)?.after
    if (from === undefined || to === undefined) return []
    const files = patches.flatMap((patch) => patch.files)
    return yield* snapshots.diffFull(from, to, files)
  })

  const summarize = Effect.fn("SessionSummary.summarize")(
    function* (turn: Turn) {
      const { sessionID } = turn
      if (!isDeepStrictEqual((yield* sessions.get(sessionID)).summary, noChanges)) {
        yield* sessions.setSummary({ sessionID, summary: noChanges })
      }
      yield* events.publish(Event.SessionDiff, { sessionID, diff: [] })
      if ((yield* config.get()).snapshot === false) return

      const answers = yield* withSubagents(history.all, yield* answersTo(turn))
      const diffs = withShortPatches(yield* computeDiff({ messages: answers }))
      // An empty list would say that nothing has changed.
      const isUnknown = diffs.length === 0 && answers.some(({ parts }) => lacksRecord(parts))
      // Read the message last, because it may be changed or deleted while git works.
      const { info } = yield* history.get(turn)
      if (info.role !== "user" || isDeepStrictEqual(info.summary?.diffs, isUnknown ? undefined : diffs)) return
      const { summary, ...rest } = info
      yield* sessions.updateMessage(isUnknown ? rest : { ...rest, summary: { ...summary, diffs } })
    },
    Effect.catchTag("NotFoundError", () => Effect.void),
    (work, { messageID }) => mutex.withLock(messageID)(work)
  )

  /** Returns the answers of a turn. Reads from the end of the conversation, where the turn nearly always is. */
  const answersTo = Effect.fnUntraced(function* ({ sessionID, messageID }: Turn) {
    for (let limit = 2; ; limit *= 8) {
      const { items, more } = yield* history.page({ sessionID, limit })
      if (more && !items.some(({ info }) => info.id === messageID)) continue
      return items.filter(({ info }) => info.role === "assistant" && info.parentID === messageID)
    }
  })

  const diff = Effect.fn("SessionSummary.diff")(
    function* ({ sessionID, messageID }: { readonly sessionID: string; readonly messageID?: string }) {
      const info = messageID === undefined ? undefined : (yield* history.get({ sessionID, messageID })).info
      const diffs = info?.role === "user" ? (info.summary?.diffs ?? []) : []
      return diffs.map((entry) => ({ ...entry, file: unquoteGitPath(entry.file) }))
    },
    Effect.catchTag("NotFoundError", () => Effect.succeed([]))
  )

  return SessionSummary.of({ summarize, diff, computeDiff })
}

/**
 * Returns the patches in the order in which the changes began, so those of subagents stand among those of their caller.
 * The messages of one conversation keep their order: the clock may have been put back between two of them.
 */
export function patchesOf(messages: readonly StoredMessage[]) {
  const latestStarts = new Map<string, number>()
  const found = messages.flatMap(({ info: { sessionID }, parts }) => {
    const earliest = latestStarts.get(sessionID) ?? 0
    const patches = parts.filter((part) => part.type === "patch")
    const started = patches.map((patch) => ({ patch, start: Math.max(patch.time?.start ?? 0, earliest) }))
    latestStarts.set(sessionID, Math.max(earliest, ...started.map(({ start }) => start)))
    return started
  })
  return found.toSorted((one, other) => one.start - other.start).map(({ patch }) => patch)
}

const endOf = ({ time }: Extract<Part, { readonly type: "patch" }>) => time?.end ?? 0

const maxPatchesLength = 1_000_000

/**
 * Leaves out the longest patches. The summary is stored and sent again while the turn runs, and megabytes of changed data
 * are of no use to the user.
 */
export function withShortPatches(diffs: readonly FileDiff[]): readonly FileDiff[] {
  const lengthOf = ({ patch = "" }: FileDiff) => patch.length
  let remainingLength = maxPatchesLength
  const withPatch = new Set(
    diffs
      .toSorted((one, other) => lengthOf(one) - lengthOf(other))
      .filter((diff) => (remainingLength -= lengthOf(diff)) >= 0)
  )
  return diffs.map((diff) => (withPatch.has(diff) ? diff : { ...diff, patch: "" }))
}

const noChanges = { additions: 0, deletions: 0, files: 0 }

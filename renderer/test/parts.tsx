// The parts of an answer without the surrounding list. They are either made up or from the real server.

import { type Component, createMemo, For, type JSX, Show } from "solid-js"
import type { JsonRecord } from "#common/json.ts"
import type { FilePart, Part, ToolPart, ToolState } from "#common/records/message.ts"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { createState } from "#renderer/kit/state.ts"
import { type FileComponentProps, FileComponentProvider } from "#renderer/platform/file-component.ts"
import { DataProvider, useData } from "#renderer/state/directory/data.ts"
import { emptyDirectoryData } from "#renderer/sync/directory/data.ts"
import type { DirectorySync } from "#renderer/sync/directory/directory-sync.ts"
import { emptySessionData } from "#renderer/sync/session/data.ts"
import { mount, type MountOptions } from "#renderer/test/platform.tsx"
import { answer } from "#renderer/test/records.ts"
import { ArtifactStage } from "#renderer/timeline/artifact/stage.tsx"
import { PartDisplay } from "#renderer/timeline/part/display.tsx"
import { groupMessageParts, renderable } from "#renderer/timeline/part/group.ts"
import type { PartProps } from "#renderer/timeline/part/props.ts"
import { RegisteredToolGroup } from "#renderer/timeline/part/tool-group.tsx"
import "#renderer/style.css"

/**
 * Builds tool parts by hand and renders the parts of an answer without the list around them. The
 * mounting function writes one answer and its parts into a reactive state and provides that state
 * to the view. The rendering component reads it back through `useData`, drops what isn't
 * renderable, groups the rest, and shows each group as a single part or as a tool group. Changes
 * made through the returned `update` therefore reach parts that are already on the page.
 */
type Display = Partial<Omit<PartProps, "part" | "message">>

/** The call is completed, unless the outcome has an `error` or a `status`. */
export function toolPart(
  id: string,
  tool: string,
  input: JsonRecord = {},
  outcome: {
    status?: "running"
    error?: string
    reason?: ToolFailureReason
    output?: string
    metadata?: JsonRecord
    attachments?: FilePart[]
  } = {}
): ToolPart {
  const { status, error, reason, output = "", metadata = {}, attachments = [] } = outcome
  const shared = { input, metadata, title: "", time: { start: 1, end: 2 } }
  // Compared with undefined, so an empty `error` still makes a failed call. A failed call has no
  // `output` and no `attachments`, and its `reason` is present only if one was given.
  const ended: ToolState =
    error === undefined
      ? { ...shared, status: "completed", output, attachments }
      : { ...shared, status: "error", error, ...(reason && { reason }) }
  // A `status` wins over everything else. With `status: "running"` and an `error`, the part is
  // running and the error is dropped.
  return {
    id,
    sessionID: "s",
    messageID: "m",
    type: "tool",
    callID: id,
    tool,
    state: status ? { ...shared, status } : ended
  }
}

/** Shows message "m" of session "s", which is still streaming. */
export async function mountParts(
  parts: Part[],
  options: MountOptions & {
    directory?: string
    display?: Display
    around?: (parts: () => JSX.Element) => JSX.Element
  } = {}
) {
  const { directory = "/论文" } = options
  const [data, update] = createState({ ...emptyDirectoryData(directory), ...emptySessionData() })
  update((draft) => {
    // The IDs "s" and "m" are the ones that `toolPart` writes into its parts. The parts must be
    // stored under the answer's ID, because `SessionParts` looks them up by it.
    draft.message["s"] = [answer("m", 1, "u")]
    draft.part["m"] = parts
  })
  const opened: string[] = []
  // A function, so that `around` decides where the parts are created, which is still inside the
  // data and file providers.
  const shown = () => <SessionParts sessionID="s" {...options.display} />
  const view = () => (
    <DataProvider
      data={data as DirectorySync["data"]}
      directory={directory}
      onNavigateToSession={(id) => opened.push(id)}
    >
      <FileComponentProvider component={PlainFile}>
        <ArtifactStage>{options.around ? options.around(shown) : shown()}</ArtifactStage>
      </FileComponentProvider>
    </DataProvider>
  )
  return { ...(await mount(view, options)), update, opened }
}

export function SessionParts(props: Display & { sessionID: string }) {
  const { store, directory } = useData()
  const answers = () => store.message[props.sessionID]?.filter(({ role }) => role === "assistant") ?? []
  // Each part keeps its message beside it, because `PartDisplay` needs both. A session without
  // messages and a message without parts give an empty list.
  const items = createMemo(() =>
    answers()
      .flatMap((message) => (store.part[message.id] ?? []).map((part) => ({ messageID: message.id, message, part })))
      .filter(({ part }) => renderable(part, true, store.part_text_accum_delta))
  )
  // `For` below goes through the keys and not the groups. Equal strings count as the same row, so
  // a row stays mounted when regrouping makes new group objects under the same key.
  const rows = createMemo(() => new Map(groupMessageParts(items(), directory).map((group) => [group.key, group])))
  // Returns the items in their original order, whatever the order of the refs. An unknown key
  // gives an empty list.
  function itemsOf(key: string) {
    const group = rows().get(key)
    const refs = group?.type === "part" ? [group.ref] : (group?.refs ?? [])
    return items().filter(({ part }) => refs.some(({ partID }) => partID === part.id))
  }
  const calls = (key: string) => itemsOf(key).flatMap(({ part }) => (part.type === "tool" ? [part] : []))
  // The properties of the display come after `deferToolContent`, so a test can turn that off, but
  // before the key, part and message, which it can't replace. `item` is an accessor, so a changed
  // part updates its display without creating it again.
  return (
    <For each={[...rows().keys()]}>
      {(key) => (
        <Show when={key.startsWith("part:") && itemsOf(key)[0]} fallback={<RegisteredToolGroup parts={calls(key)} />}>
          {(item) => (
            <PartDisplay deferToolContent {...props} cardKey={key} part={item().part} message={item().message} />
          )}
        </Show>
      )}
    </For>
  )
}

/** Replaces the viewer, and shows what was passed to it. */
export const PlainFile: Component<FileComponentProps> = (props) => (
  <pre data-testid="file">
    {props.file?.contents ??
      (props.fileDiff ? `hunks: ${props.fileDiff.hunks.length}` : `${props.before?.contents}→${props.after?.contents}`)}
  </pre>
)

/*
 * Shows one permission request and passes the user's decision to onDecide. The helpers in
 * subject.ts and change.ts derive the hint, the subjects, the scope and the diff lines from the
 * request, and the code here translates their keys and lays out their names. DockPrompt receives
 * the header, the request and the buttons as props, while the diff and the scope of "always" are
 * its children. Apart from how much of a long diff is shown, no state is kept here, so a changed
 * request changes the whole display.
 */
import { createMemo, createSignal, For, Index, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import type { PermissionReply, PermissionRequest } from "#common/records/permission.ts"
import { revealCharacters } from "#renderer/kit/characters.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import { DockPrompt, onFirstClick } from "#renderer/session/dock/dock-frame.tsx"
import { type ChangeLine, changeLines } from "#renderer/session/dock/permission/change.ts"
import {
  commandDetails,
  mcpServersOf,
  permissionHintKey,
  permissionScope,
  permissionSubjects,
  repeatedCall
} from "#renderer/session/dock/permission/subject.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { ToolRendererRegistry } from "#renderer/timeline/tool/registry.ts"
import "./permission-dock.css"

const FIRST_LINES = 300
/**
 * With six names, the first five and "…" are shown; with five, all of them.
 */
const MAX_CHANGED_FILES = 5

/**
 * The footer shows the buttons in this order.
 */
const CHOICES = [
  { reply: "reject", label: "ui.permission.deny", variant: "ghost" },
  { reply: "always", label: "ui.permission.allowAlways", variant: "neutral" },
  { reply: "once", label: "ui.permission.allowOnce", variant: "contrast" }
] as const

export function SessionPermissionDock(props: {
  request: PermissionRequest
  responding: boolean
  onDecide: (reply: PermissionReply) => void
}) {
  const { t } = useLanguage()
  const slots = useComposerSlots()
  const sync = useSync()
  const language = useLanguage()
  // A memo, because the markup reads the lines more than once and each parse goes through the
  // whole patch. Metadata without a string under "diff" gives an empty list, which hides the
  // change area.
  const lines = createMemo(() => changeLines(props.request.metadata["diff"]))

  // Metadata that isn't an array becomes an empty list here, and Detail renders nothing for it.
  const details = () => commandDetails(props.request)
  const folderName = (name: string) => (name === "." ? t("session.permission.openFolder") : name)

  function changedFiles() {
    const names = details().changedFiles
    return names.length > MAX_CHANGED_FILES ? [...names.slice(0, MAX_CHANGED_FILES), "…"] : names
  }

  // MCP resources come first, because their permission is "read" and the hint would otherwise be
  // chosen by that. A pattern "mcp:notes:" gives the server "notes" if the metadata names none. A
  // tool without a sentence of its own is shown by its permission name.
  function hint() {
    const server = mcpServersOf(props.request)
    if (server !== undefined) return t("session.permission.wants.mcpResource", { server })
    const key = permissionHintKey(props.request)
    return key ? t(key) : t("session.permission.wants.tool", { tool: props.request.permission })
  }

  // "Always" is not offered if the server could not remember it.
  const choices = () => CHOICES.filter(({ reply }) => reply !== "always" || props.request.always.length > 0)

  // Undefined if the synced data holds no matching tool part, or if the tool's renderer has no
  // label. Requests of the product's own tools then show their patterns where the title would
  // stand.
  function title() {
    const { messageID = "", callID } = props.request.tool ?? {}
    const call = sync().data.part[messageID]?.find((part) => part.type === "tool" && part.callID === callID)
    // The type is tested again because find doesn't narrow its result to a tool part, and the
    // result may be undefined.
    return call?.type === "tool" ? ToolRendererRegistry.find(call.tool)?.label?.(call.state.input, language) : undefined
  }

  function subjects() {
    // Such a request is about a call that repeats, so the text comes from the tool and input in
    // its metadata and not from its patterns.
    if (props.request.permission === "doom_loop") return repeatedCall(props.request, language)
    // Where an import goes is said by the program, all else by the assistant.
    const { destination } = props.request.metadata
    // The subjects are a flat list that no longer tells which field each came from, so the
    // destination is recognized by its value. Without a destination nothing matches, and all
    // subjects stay as they are.
    return permissionSubjects(props.request, title()).map((subject) =>
      subject === destination ? translateMessage(t, subject) : subject
    )
  }

  // An empty "always" list hides both the button and the scope below the diff, so the two
  // conditions must stay in step.
  return (
    <DockPrompt
      kind="permission"
      label={t("notification.permission.title")}
      header={
        <>
          <Icon name="warning" />
          <span data-slot="permission-header-title">{t("notification.permission.title")}</span>
        </>
      }
      request={
        <>
          <p data-slot="permission-hint">{hint()}</p>
          <Detail slot="folders" label={t("session.permission.folders")} names={details().folders.map(folderName)} />
          <Detail slot="starts" label={t("session.permission.starts")} names={details().starts} />
          <div data-slot="permission-patterns">
            <Codes texts={subjects()} />
            <div data-slot="permission-more">{t("session.permission.more")}</div>
          </div>
          <Detail slot="changed" label={t("session.permission.changed")} names={changedFiles()} />
          <Detail slot="programs" label={t("session.permission.programs")} names={details().programs} />
        </>
      }
      footer={
        <>
          <Dynamic component={slots.approvalControl} />
          <For each={choices()}>
            {({ reply, label, variant }) => (
              <Tooltip
                value={t("session.permission.untilRestart")}
                inactive={reply !== "always"}
                // Below the button, because above it would cover the request.
                placement="bottom"
                flip={false}
              >
                <Button
                  size="small"
                  variant={variant}
                  disabled={props.responding}
                  onClick={onFirstClick(() => props.onDecide(reply))}
                >
                  {t(label)}
                </Button>
              </Tooltip>
            )}
          </For>
        </>
      }
    >
      <Show when={lines().length > 0}>
        <Change lines={lines()} />
      </Show>
      <Show when={props.request.always.length > 0}>
        <Scope {...permissionScope(props.request)} />
        <Show when={props.request.metadata["coversLaterTexts"]}>
          <p data-slot="permission-scope">{t("session.permission.always.laterTexts")}</p>
        </Show>
      </Show>
      <Dynamic component={slots.approvalNote} requestID={props.request.id} />
    </DockPrompt>
  )
}

const Detail = (props: { slot: string; label: string; names: readonly string[] }) => (
  <Show when={props.names.length > 0}>
    <p data-slot={`permission-${props.slot}`}>
      {props.label}
      <Codes texts={props.names} />
    </p>
  </Show>
)

function Scope(props: ReturnType<typeof permissionScope>) {
  const { t } = useLanguage()
  return (
    <p data-slot="permission-scope">
      {t(props.key)}
      <Codes texts={props.names} />
      <Show when={props.folders}>
        {(folders) => (
          <>
            {t("session.permission.always.andFilesIn")}
            <Codes texts={folders()} />
          </>
        )}
      </Show>
    </p>
  )
}

/**
 * Names, commands and patterns are all passed through revealCharacters here, so new texts of this
 * kind should use Codes too. The explicit space separates neighbours, because JSX drops the line
 * breaks between elements.
 */
const Codes = (props: { texts: readonly string[] }) => (
  <For each={props.texts}>
    {(text) => (
      <>
        <code>{revealCharacters(text)}</code>{" "}
      </>
    )}
  </For>
)

/**
 * Index reuses the rows by position. Each parse creates new line objects, so For would rebuild
 * every row.
 */
function Change(props: { lines: readonly ChangeLine[] }) {
  const { t } = useLanguage()
  // The button sets this to Infinity: slice then returns all lines, and no length exceeds it, so
  // the button disappears.
  const [limit, setLimit] = createSignal(FIRST_LINES)
  return (
    <div data-slot="permission-change" role="region" aria-label={t("session.permission.change")} tabIndex={0}>
      <Index each={props.lines.slice(0, limit())}>{(line) => <Line {...line()} />}</Index>
      <Show when={props.lines.length > limit()}>
        <Button size="compact" variant="ghost-accent" onClick={() => setLimit(Infinity)}>
          {t("session.permission.allLines", { count: props.lines.length })}
        </Button>
      </Show>
    </div>
  )
}

/**
 * The three slices together give the whole text again. For "采用固定效应模型" with the range 2 to 6,
 * "固定效应" is marked between "采用" and "模型". Start and end may be equal, as for a line to which text
 * was only added, and the mark is then empty. With keyed, the callback gets the range itself and
 * not an accessor.
 */
const Line = (props: ChangeLine) => (
  <div data-line={props.kind}>
    <Show when={props.changedRange} fallback={props.text} keyed>
      {({ start, end }) => (
        <>
          {props.text.slice(0, start)}
          <mark>{props.text.slice(start, end)}</mark>
          {props.text.slice(end)}
        </>
      )}
    </Show>
  </div>
)

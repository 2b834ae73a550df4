// The sticky header of the conversation, with its title and menu.

import { createSignal, type JSX, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSessionArchive } from "#renderer/state/session/archive.ts"
import { useSessionExport } from "#renderer/state/session/export.ts"
import { useSessionSharing } from "#renderer/state/session/share.ts"
import { DialogDeleteSession } from "#renderer/timeline/header/delete.tsx"
import { SharePopover } from "#renderer/timeline/header/share.tsx"
import { createTitleEditor, SessionTitle } from "#renderer/timeline/header/title.tsx"
import "./header.css"

export function TimelineHeader(props: { sessionID: string; tools?: JSX.Element }) {
  const { archive } = useSessionArchive()
  const exportSession = useSessionExport()
  const sharing = useSessionSharing()
  const { t } = useLanguage()
  const editor = createTitleEditor(() => props.sessionID)
  const [shown, show] = createSignal<"share" | "delete">()
  let trigger: HTMLButtonElement | undefined

  return (
    <header data-session-title>
      <SessionTitle editor={editor} />
      <Menu placement="bottom-end" gutter={6}>
        <Menu.Trigger
          ref={trigger}
          as={IconButton}
          icon="outline-dots"
          variant="ghost-muted"
          title={t("common.moreOptions")}
          aria-label={t("common.moreOptions")}
          data-state={shown() === "share" ? "pressed" : undefined}
        />
        <Menu.Portal>
          <Menu.Content>
            <Menu.Item deferSelect onSelect={editor.open}>
              {t("common.rename")}
            </Menu.Item>
            <Show when={sharing.isOffered(props.sessionID)}>
              <Menu.Item deferSelect onSelect={() => show("share")}>
                {t("session.share.action.share")}…
              </Menu.Item>
            </Show>
            <Menu.Item onSelect={() => void exportSession(props.sessionID)}>{t("common.export")}…</Menu.Item>
            <Menu.Item onSelect={() => void archive(props.sessionID)}>{t("common.archive")}</Menu.Item>
            <Menu.Separator />
            <Menu.Item deferSelect variant="danger" onSelect={() => show("delete")}>
              {t("common.delete")}…
            </Menu.Item>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
      <div data-slot="session-tools">{props.tools}</div>
      <Show when={shown() === "share"}>
        <SharePopover sessionID={props.sessionID} anchor={trigger} onClose={() => show(undefined)} />
      </Show>
      <DialogDeleteSession
        open={shown() === "delete"}
        sessionID={props.sessionID}
        name={editor.label()}
        onClose={() => show(undefined)}
      />
    </header>
  )
}

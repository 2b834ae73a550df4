// The popover that publishes a conversation under a public link, or withdraws it.

import { createSignal, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Popover } from "#renderer/kit/popup/popover.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSessionSharing } from "#renderer/state/session/share.ts"
import { MessageActionButton } from "#renderer/timeline/part/action.tsx"

export function SharePopover(props: { sessionID: string; anchor: HTMLElement | undefined; onClose: () => void }) {
  const sharing = useSessionSharing()
  const platform = usePlatform()
  const { t } = useLanguage()
  const link = () => sharing.linkOf(props.sessionID)
  const [isBusy, setBusy] = createSignal(false)

  function run(action: (sessionID: string) => Promise<void>) {
    setBusy(true)
    void action(props.sessionID).finally(() => setBusy(false))
  }

  function close() {
    // Returns the focus to the menu button, unless the user has moved it elsewhere.
    if (document.activeElement?.closest('[data-component="popover-content"]')) props.anchor?.focus()
    props.onClose()
  }

  return (
    <Popover
      open
      onOpenChange={close}
      trigger={undefined}
      triggerProps={{ hidden: true }}
      anchorRef={() => props.anchor}
      placement="bottom-start"
      style={{ width: "320px" }}
      title={t("session.share.popover.title")}
      description={t(`session.share.popover.description.${link() ? "shared" : "unshared"}`)}
    >
      <div data-slot="session-share">
        <Show
          when={link()}
          fallback={
            <Button size="small" variant="contrast" disabled={isBusy()} onClick={() => run(sharing.share)}>
              {t(isBusy() ? "session.share.action.publishing" : "session.share.action.publish")}
            </Button>
          }
        >
          {(link) => (
            <>
              <div data-slot="session-share-link">
                <code>{link()}</code>
                {/* For a session that is already shared, `share` only copies the link. */}
                <MessageActionButton
                  icon="outline-copy"
                  label={t("session.share.copy.copyLink")}
                  onClick={() => void sharing.share(props.sessionID)}
                />
                <MessageActionButton
                  icon="outline-square-arrow"
                  label={t("session.share.action.view")}
                  disabled={isBusy()}
                  onClick={() => platform.openExternal(link())}
                />
              </div>
              <Button size="small" variant="outline" disabled={isBusy()} onClick={() => run(sharing.unshare)}>
                {t(isBusy() ? "session.share.action.unpublishing" : "session.share.action.unpublish")}
              </Button>
            </>
          )}
        </Show>
      </div>
    </Popover>
  )
}

// Opens a draft in a link's folder. Opening a folder runs its configuration and plugins, so new ones are confirmed.

import { createEffect, createMemo, createSignal, onCleanup, Show, untrack } from "solid-js"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { DialogDescription } from "#renderer/kit/dialog/dialog-frame.tsx"
import { pathKey } from "#renderer/kit/path-key.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { type DeepLink, isPlainLocalPath, parseDeepLink } from "#renderer/layout/links/link.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/**
 * Shows the first waiting link and, once that is answered, the next one. The open button ignores a
 * click whose `detail` is 2 or more, the later part of a double click; a key press has 0 and a
 * single click 1.
 */
export function DeepLinks(props: { subscribe: DesktopApi["onDeepLink"] }) {
  const links = createDeepLinks((receive) => props.subscribe(receive))
  const { t } = useLanguage()
  // Each link gets its own dialog, so that a second click can't accept a folder that the user hasn't read.
  return (
    <Show when={links.waitingLink()} keyed>
      {(link) => (
        <ControlledDialog
          open
          containerClass="qv-confirmation-dialog"
          title={t("deepLink.title")}
          onOpenChange={links.refuse}
          footer={
            <>
              <Button autofocus size="small" variant="outline" onClick={links.refuse}>
                {t("common.cancel")}
              </Button>
              <Button size="small" variant="contrast" onClick={(event) => event.detail < 2 && links.accept(link)}>
                {t("deepLink.open")}
              </Button>
            </>
          }
        >
          <DialogDescription data-slot="confirmation-description">{t("deepLink.description")}</DialogDescription>
          <p data-slot="confirmation-target">{link.directory}</p>
        </ControlledDialog>
      )}
    </Show>
  )
}

/**
 * Receives links, opens those of listed projects at once, and queues the others until the user
 * accepts or refuses them.
 */
function createDeepLinks(subscribe: DesktopApi["onDeepLink"]) {
  const server = useServer()
  const tabs = useTabs()
  const sidebar = useShellSidebar()
  const slots = useInterfaceSlots()
  const { os } = usePlatform()
  const { t } = useLanguage()
  // A queue with the oldest link first. It is replaced rather than mutated, since the signal
  // notifies only when it gets a new array.
  const [waiting, setWaiting] = createSignal<readonly DeepLink[]>([])

  // Links wait in the bridge until the user has signed in.
  const isSignedIn = createMemo(() => sidebar?.authorized() ?? true)
  // The result of `subscribe` becomes the cleanup, so signing out or unmounting ends the
  // subscription and signing in again starts a new one. `untrack` keeps signals that are read
  // while subscribing from rerunning the effect.
  createEffect(() => isSignedIn() && onCleanup(untrack(() => subscribe((texts) => void receive(texts)))))

  async function receive(texts: readonly string[]) {
    // The project list and the server are read only after startup has finished.
    await slots.startup
    // Text that can't be parsed becomes an empty array, which `flatMap` drops without a message.
    for (const link of texts.flatMap((text) => parseDeepLink(text) ?? [])) {
      // Compares path keys, because a link may spell a folder differently from the list. The
      // listed spelling is the one that is opened.
      const listed = server.projects.list().find(({ worktree }) => pathKey(worktree) === pathKey(link.directory))
      // The order matters: even a listed project is opened only if the server is local and the
      // link's path is plain. Just the links that pass both checks and aren't listed wait for an
      // answer.
      if (!server.isLocal()) showToast({ variant: "error", title: t("deepLink.otherServer") })
      else if (!isPlainLocalPath(link.directory, os)) showToast({ variant: "error", title: t("deepLink.refused") })
      else if (listed) await open({ ...link, directory: listed.worktree })
      else setWaiting([...waiting(), link])
    }
  }

  async function open({ directory, prompt }: DeepLink) {
    // The id is made here so that the sidebar can already show the conversation before its draft
    // tab exists.
    const draftID = crypto.randomUUID()
    server.projects.open(directory)
    server.projects.touch(directory)
    sidebar?.reveal()
    sidebar?.showConversation({ draftID })
    // Must get the same id that was given to the sidebar, or that would point to another draft.
    await tabs.newDraft({ server: server.key(), directory }, prompt, undefined, { draftID })
  }

  const removeFirst = () => void setWaiting(waiting().slice(1))

  return {
    waitingLink: () => waiting()[0],
    refuse: removeFirst,
    // Removes the head of the queue without comparing it, so `link` must be the one that
    // `waitingLink` returns. The dialog closes before the folder has finished opening.
    accept(link: DeepLink) {
      removeFirst()
      void open(link)
    }
  }
}

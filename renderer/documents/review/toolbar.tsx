/*
 * Renders the command bar of a manuscript review in a tab: its title, its status and the commands.
 * The commands are declared once as data and drawn twice, as buttons and as menu items, so both
 * places share labels, disabled rules and actions. Progress and report come from the review's
 * session, while the title and the way back to the window come from the review itself.
 */
import { For } from "solid-js"
import type { ManuscriptReview } from "#renderer/documents/review/review.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Toolbar } from "#renderer/kit/control/toolbar.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { downloadBlob } from "#renderer/platform/download.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The commands of a review that is shown in a tab. If the tab is narrow, they move into the menu. */
export function ReviewPageToolbar(props: { review: ManuscriptReview }) {
  const { t } = useLanguage()
  const session = () => props.review.session
  // Every phase other than completed and failed counts as running, so parsing shows "In review".
  // Without a row there is no phase, and the status stays empty.
  const status = () => {
    const phase = session().state.row?.phase
    return phase && t(`quorvel.manuscript.${phase === "completed" || phase === "failed" ? phase : "running"}`)
  }

  // label and disabled are functions so that Solid reads them inside the JSX and updates both
  // copies of a command when the session changes.
  const commands = [
    {
      icon: "download",
      label: () => t("quorvel.manuscript.export"),
      disabled: () => !session().hasReport(),
      run: () => downloadMarkdown(session().reportText(), `${props.review.title()}-review.md`)
    },
    {
      icon: "reload",
      label: () => t("quorvel.manuscript.again"),
      disabled: () => session().active() || session().state.busy || session().state.compose,
      run: () => session().startOver()
    },
    {
      icon: "collapse",
      label: () => t("quorvel.manuscript.restore"),
      disabled: () => false,
      run: () => props.review.restore()
    }
  ] as const

  return (
    <Toolbar class="qv-review-toolbar" aria-label={t("quorvel.manuscript.title")}>
      <b title={props.review.title()}>{props.review.title()}</b>
      <span data-slot="status" role="status">
        {status()}
      </span>
      <For each={commands}>
        {(command) => (
          <Button
            size="compact"
            variant="ghost"
            icon={command.icon}
            label={command.label()}
            disabled={command.disabled()}
            onClick={command.run}
          />
        )}
      </For>
      <Menu placement="bottom-end">
        <Menu.Trigger as={IconButton} variant="ghost" icon="more" aria-label={t("quorvel.manuscript.more")} />
        <Menu.Portal>
          <Menu.Content>
            <For each={commands}>
              {(command) => (
                <Menu.Item deferSelect disabled={command.disabled()} onSelect={command.run}>
                  <Icon name={command.icon} />
                  {command.label()}
                </Menu.Item>
              )}
            </For>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
    </Toolbar>
  )
}

function downloadMarkdown(text: string, name: string) {
  // Replaces characters that Windows forbids in file names: "A/B: draft-review.md" becomes "A_B_
  // draft-review.md".
  downloadBlob(new Blob([text], { type: "text/markdown;charset=utf-8" }), name.replace(/[\\/:*?"<>|]/g, "_"))
}

/*
 * Shows in which checkout a new session will work, either as a menu or as a plain label with the
 * branch. The menu writes the choice to the workspace controller, which turns the draft's own
 * directory into "main". The selector turns "main" back into that directory, since its items carry
 * paths. The label is for places without a choice and only displays what it is given.
 */
import { For, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { afterMenuCloses } from "#renderer/kit/menu/menu-actions.ts"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  CREATE_WORKTREE,
  MAIN_WORKTREE,
  type NewSessionWorkspace
} from "#renderer/session/draft/draft-workspace-controller.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import "./draft-workspace.css"

export function PromptWorkspaceSelector(props: { workspace: NewSessionWorkspace; onDone: () => void }) {
  const sdk = useSDK()
  const { t } = useLanguage()
  const choices = () => [props.workspace.project.root(), ...props.workspace.project.workspaces(), CREATE_WORKTREE]

  // With the draft in "/work/app", the value "main" becomes "/work/app", which matches a radio
  // item. "main" itself matches none, so nothing would appear checked.
  function selectedWorktree() {
    const value = props.workspace.selection.value()
    return value === MAIN_WORKTREE ? sdk().directory : value
  }

  // "create" is tested first because it is not a path. For the root "/repo", the choice "/repo"
  // gets the main text and "/repo-b" is shown as "repo-b". Only the trigger passes a branch; the
  // items omit it.
  function label(choice: string, branch?: string) {
    if (choice === CREATE_WORKTREE) return t("session.new.worktree.create")
    if (choice !== props.workspace.project.root()) return getFilename(choice)
    return branch ? t("session.new.worktree.mainWithBranch", { branch }) : t("session.new.worktree.main")
  }

  return (
    <Menu placement="bottom-start">
      <Menu.Trigger as={Button} variant="ghost" size="compact" icon="branch" data-action="prompt-workspace">
        <span data-slot="button-label">{label(selectedWorktree(), props.workspace.bar.branch())}</span>
        <Icon name="chevron-down" size="small" />
      </Menu.Trigger>
      <Menu.Portal>
        <Menu.Content>
          <Menu.RadioGroup value={selectedWorktree()} onChange={props.workspace.selection.set}>
            <For each={choices()}>
              {(choice) => (
                <Menu.RadioItem value={choice} closeOnSelect onSelect={() => afterMenuCloses(props.onDone)}>
                  {label(choice)}
                </Menu.RadioItem>
              )}
            </For>
          </Menu.RadioGroup>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

export function PromptGitStatus(props: { branch: string | undefined; noGit: boolean }) {
  const { t } = useLanguage()
  // `noGit` wins over a branch. With Git but no known branch the label is undefined, and nothing
  // is rendered.
  const label = () => (props.noGit ? t("session.new.git.none") : props.branch)
  return (
    <Show when={label()}>
      <Tooltip placement="top" value={label()}>
        <span data-component="prompt-git-status" data-no-git={flag(props.noGit)}>
          <Icon name="branch" size="small" />
          <span>{label()}</span>
        </span>
      </Tooltip>
    </Show>
  )
}

// The content of a draft's page: the editor for the first prompt, and the project in which the agent will work.

import { useSearchParams } from "@solidjs/router"
import { type Component, createEffect, on, onCleanup, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { PromptEditor } from "#renderer/session/composer/editor.tsx"
import { createFocusInputCommand } from "#renderer/session/composer/focus-command.ts"
import { PromptPlaceholder } from "#renderer/session/composer/placeholder.tsx"
import { ConversationToolsSlot } from "#renderer/session/documents/tools-slot.tsx"
import { createNewSessionDraftController } from "#renderer/session/draft/draft-controller.ts"
import {
  createNewSessionWorkspaceController,
  type NewSessionWorkspace
} from "#renderer/session/draft/draft-workspace-controller.ts"
import { PromptGitStatus, PromptWorkspaceSelector } from "#renderer/session/draft/draft-workspace.tsx"
import {
  createPromptProjectController,
  type PromptProjectController
} from "#renderer/session/draft/project/draft-project-controller.ts"
import { PromptProjectAddButton, PromptProjectSelector } from "#renderer/session/draft/project/selector.tsx"
import { NewSessionReadinessStatus } from "#renderer/session/draft/readiness/status.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { FolderTrustLine } from "#renderer/session/trust/line.tsx"
import "./draft-page.css"

/**
 * The order of creation matters: the draft needs the workspace's selection, and the project menu
 * needs the draft's controls and its `restoreFocus`. The intro is a parameter, so different
 * designs can share everything below it.
 */
export function NewSession(props: { intro: Component<{ workspace: NewSessionWorkspace }> }) {
  const query = useQueryText()
  const [, setSearch] = useSearchParams()
  const workspace = createNewSessionWorkspaceController()
  const draft = createNewSessionDraftController(workspace.selection)
  const { restoreFocus } = draft
  const project = createPromptProjectController({ controls: draft.projectControls, onDone: restoreFocus })
  // Only the exact value "1" counts as a request to open the project choice.
  const asksForProject = () => query("choose-project") === "1"
  useNewSessionCommands({ restoreFocus, project })

  // `on` tracks `canWrite` alone. If the query were tracked too, removing "choose-project" below
  // would move the focus to the editor while the project menu is open.
  createEffect(on(draft.canWrite, (canWrite) => canWrite && !asksForProject() && restoreFocus()))
  createEffect(() => {
    // Until the editor exists the request stays in the address, and the effect runs again when
    // either condition changes.
    if (!draft.canWrite() || !asksForProject()) return
    // Waits for the next frame, so the menu opens after the current update has been applied to the
    // page.
    const frame = requestAnimationFrame(() => {
      // With nothing to choose from, the menu is skipped and adding a project starts directly.
      if (project.empty()) project.add()
      else project.setOpen(true)
      // Comes last, because it makes the effect run again and so triggers the cleanup. By then the
      // frame has run, and cancelling it has no effect.
      setSearch({ "choose-project": undefined }, { replace: true })
    })
    // Keeps a pending frame from acting after the page is left, or twice if the effect runs again
    // first.
    onCleanup(() => cancelAnimationFrame(frame))
  })

  // The placeholder stands in until the prompt is ready. The editor reports its element only after
  // that, which is what finally lets the effects above act.
  return (
    <div data-component="new-session">
      <ConversationToolsSlot />
      <div data-slot="column">
        <Dynamic component={props.intro} workspace={workspace} />
        <FolderTrustLine />
        <div data-slot="composer">
          <Show when={draft.ready()} fallback={<PromptPlaceholder />}>
            <PromptEditor {...draft.input} />
          </Show>
          <NewSessionReadinessStatus readiness={draft.readiness} />
        </div>
        <ProjectAndBranch project={project} workspace={workspace} onDone={restoreFocus} />
      </div>
    </div>
  )
}

/** The choice of the project and of its checkout, or its branch. */
function ProjectAndBranch(props: {
  project: PromptProjectController
  workspace: NewSessionWorkspace
  onDone: () => void
}) {
  const { general } = useSettings()
  // Nothing about Git is shown while the managed folder is pending, without a selected project, or
  // before the project's data has arrived. The last condition avoids a premature "no Git" label.
  const showsGit = () =>
    general.showGit() && !props.project.preparing() && props.project.selected() && props.workspace.project.isLoaded()
  // The checkout menu appears only if the project has other checkouts. Otherwise the same place
  // shows the branch, or that there is no Git.
  return (
    <div data-slot="place">
      <Show when={!props.project.empty()} fallback={<PromptProjectAddButton controller={props.project} />}>
        <PromptProjectSelector controller={props.project} />
      </Show>
      <Show when={showsGit()}>
        <Show
          when={props.workspace.bar.visible()}
          fallback={<PromptGitStatus branch={props.workspace.bar.branch()} noGit={!props.workspace.project.git()} />}
        >
          <PromptWorkspaceSelector workspace={props.workspace} onDone={props.onDone} />
        </Show>
      </Show>
    </div>
  )
}

function useNewSessionCommands(input: { restoreFocus: () => void; project: PromptProjectController }) {
  const focusInput = createFocusInputCommand(input.restoreFocus)
  const { t } = useLanguage()
  // The list is a function, so the title and `disabled` reflect the language and the projects at
  // the time it is evaluated.
  useCommand().register("new-session", () => [
    focusInput(),
    {
      id: "project.select",
      title: t("session.new.project.search"),
      category: t("command.category.project"),
      keybind: "mod+shift+o",
      disabled: input.project.empty(),
      // `openFromText` instead of `setOpen(true)`, so that dismissing the menu leads back to the
      // editor and not to the menu's button.
      onSelect: () => input.project.openFromText()
    }
  ])
}

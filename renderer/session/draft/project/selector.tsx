/*
 * Renders the button that shows where a draft will start, and the searchable menu for choosing
 * another place. All state lives in the controller: the components read its accessors and report
 * choices back to it. The focus normally stays in the search field while the controller tracks an
 * active option, so highlighting depends on matching keys and not on focus. Those keys double as
 * element ids, which the field's aria-activedescendant and the key handler in keys.ts use to find
 * the option.
 */
import { For, Show } from "solid-js"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { ProjectAvatar } from "#renderer/kit/display/project-avatar.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import {
  ADD_KEY,
  MANAGED_KEY,
  projectKey,
  type PromptProjectController
} from "#renderer/session/draft/project/draft-project-controller.ts"
import { handleSearchKey, isSearchText } from "#renderer/session/draft/project/keys.ts"
import type { PromptProject } from "#renderer/session/draft/project/prompt-project.ts"
import { displayName, getProjectAvatarSource, getProjectAvatarVariant } from "#renderer/state/project/avatar.ts"
import "./selector.css"

interface Props {
  controller: PromptProjectController
}

/**
 * The keydown listener runs in the capture phase, before the options see the key. It only moves
 * the focus, and the browser then types the character into the newly focused field. A press on the
 * trigger is left to the trigger, whereas one elsewhere outside closes the menu without taking the
 * focus back.
 */
export function PromptProjectSelector(props: Props) {
  const { t } = useLanguage()
  let field: HTMLInputElement | undefined
  const focusSearch = () => field?.focus({ preventScroll: true })

  // The click may have moved the focus to the clear button, which disappears once the search is
  // empty.
  function clearSearch() {
    props.controller.setSearch("")
    focusSearch()
  }

  return (
    <Menu placement="bottom-start" open={props.controller.open()} onOpenChange={props.controller.setOpen}>
      <ProjectTrigger controller={props.controller} />
      <Menu.Portal>
        <Menu.Content
          id="prompt-project-menu"
          // Returns the focus to the search field, because the menu takes it when it opens and when the pointer leaves
          // an option.
          onFocus={focusSearch}
          on:keydown={{ capture: true, handleEvent: (event) => isSearchText(event) && focusSearch() }}
          onInteractOutside={(event) => isTrigger(event.target) || props.controller.closeWithoutFocus()}
          onCloseAutoFocus={(event) => props.controller.returnsFocus() || event.preventDefault()}
        >
          <div data-slot="project-search">
            <Icon name="magnifying-glass" size="small" />
            <input
              ref={field}
              role="searchbox"
              aria-label={t("session.new.project.search")}
              aria-controls="prompt-project-menu"
              aria-activedescendant={props.controller.active()}
              placeholder={t("session.new.project.search")}
              autocomplete="off"
              spellcheck={false}
              value={props.controller.search()}
              onInput={(event) => props.controller.setSearch(event.currentTarget.value)}
              on:keydown={(event) => handleSearchKey(event, props.controller)}
            />
            <Show when={props.controller.search().trim()}>
              <IconButton
                variant="ghost-muted"
                size="small"
                icon="close-small"
                aria-label={t("session.new.project.clear")}
                onClick={clearSearch}
              />
            </Show>
          </div>
          <ProjectOptions controller={props.controller} />
          <Menu.Separator />
          <AddAction controller={props.controller} />
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

/** Replaces the selector if there is no other project to choose. */
export const PromptProjectAddButton = (props: Props) => (
  <Button
    variant="ghost"
    size="compact"
    data-action="prompt-project"
    title={folderOf(props.controller)}
    onClick={() => props.controller.add()}
  >
    <CurrentPlace controller={props.controller} />
    <Icon name="chevron-down" size="small" />
  </Button>
)

function ProjectTrigger(props: Props) {
  // Listens natively through `on:`, so the event stops at the button before it reaches handlers
  // that Solid delegates to the document. Once the menu is open, the arrow keys pass.
  function keepClosed(event: KeyboardEvent) {
    if (!props.controller.open() && (event.key === "ArrowDown" || event.key === "ArrowUp")) event.stopPropagation()
  }

  return (
    <Menu.Trigger
      as={Button}
      variant="ghost"
      size="compact"
      data-action="prompt-project"
      title={folderOf(props.controller)}
      disabled={props.controller.preparing()}
      aria-busy={props.controller.preparing()}
      on:keydown={keepClosed}
    >
      <CurrentPlace controller={props.controller} />
      <Icon name="chevron-down" size="small" />
    </Menu.Trigger>
  )
}

/**
 * Shared by the menu trigger and the add button, so both name the place in the same way.
 */
function CurrentPlace(props: Props) {
  const { t } = useLanguage()
  // Also names a folder that isn't in the list, because the agent will write there.
  const project = () => props.controller.selected() ?? { worktree: props.controller.directory() }
  return (
    <Show when={isManaged(props.controller)} fallback={<ProjectName project={project()} />}>
      <Icon name="comment" />
      {t(props.controller.preparing() ? "quorvel.mode.preparing" : "quorvel.mode.managed")}
    </Show>
  )
}

/**
 * Preparing counts as managed although the draft still has its old directory, so the label changes
 * as soon as the choice is made.
 */
const isManaged = (controller: PromptProjectController) => controller.preparing() || controller.managedActive()
/**
 * A managed folder gets no tooltip, because its path was generated by the app.
 */
const folderOf = (controller: PromptProjectController) => (isManaged(controller) ? undefined : controller.directory())

function ProjectOptions(props: Props) {
  const { t } = useLanguage()
  // Projects carry a `server` only if several are listed, so this is of use only for the grouped
  // list.
  const projectsOf = (key: string) => props.controller.projects().filter(({ server }) => server?.key === key)

  // The same key serves as radio value, element id and active key. These must agree, or the
  // highlight and the keyboard would point at different options.
  const item = (project: PromptProject) => (
    <Menu.RadioItem
      value={projectKey(project)}
      title={project.worktree}
      onSelect={() => props.controller.select(project)}
      {...optionProps(props.controller, projectKey(project))}
    >
      <ProjectName project={project} />
    </Menu.RadioItem>
  )

  // The radio value marks the project in use, which is separate from the active option. With
  // several servers, a group without matches is left out together with its label: if a search
  // matches projects on one of two servers, one group remains. The message appears only when the
  // managed entry is hidden too.
  return (
    <Menu.RadioGroup data-slot="project-options" value={props.controller.selectedValue()}>
      <Show when={props.controller.showManaged()}>
        <Menu.RadioItem
          value={MANAGED_KEY}
          onSelect={props.controller.selectManaged}
          {...optionProps(props.controller, MANAGED_KEY)}
        >
          <Icon name="comment" />
          {t("quorvel.mode.managed")}
        </Menu.RadioItem>
      </Show>
      <Show
        when={props.controller.servers().length > 1}
        fallback={<For each={props.controller.projects()}>{item}</For>}
      >
        <For each={props.controller.servers().filter(({ key }) => projectsOf(key).length > 0)}>
          {(server) => (
            <Menu.Group>
              <Menu.GroupLabel>{server.name}</Menu.GroupLabel>
              <For each={projectsOf(server.key)}>{item}</For>
            </Menu.Group>
          )}
        </For>
      </Show>
      <Show when={props.controller.projects().length === 0 && !props.controller.showManaged()}>
        <p role="status">{t("session.new.project.noMatch")}</p>
      </Show>
    </Menu.RadioGroup>
  )
}

/**
 * With one server the entry opens the picker at once. With several it opens a submenu, and the
 * chosen server's key is passed on to `add`. Both forms use ADD_KEY, so the keyboard reaches them
 * in the same way.
 */
function AddAction(props: Props) {
  const { t } = useLanguage()
  // A component and not a shared element, because one DOM node can't stand in two places.
  const Label = () => (
    <>
      <Icon name="plus" />
      {t("session.new.project.add")}
    </>
  )
  return (
    <Show
      when={props.controller.servers().length > 1}
      fallback={
        <Menu.Item onSelect={() => props.controller.add()} {...optionProps(props.controller, ADD_KEY)}>
          <Label />
        </Menu.Item>
      }
    >
      <Menu.Sub>
        <Menu.SubTrigger
          {...optionProps(props.controller, ADD_KEY)}
          // The menu opens a submenu only for a focused entry, so the default behaviour isn't prevented here.
          onPointerMove={() => props.controller.setActive(ADD_KEY)}
        >
          <Label />
        </Menu.SubTrigger>
        <Menu.Portal>
          <Menu.SubContent>
            <For each={props.controller.servers()}>
              {(server) => <Menu.Item onSelect={() => props.controller.add(server.key)}>{server.name}</Menu.Item>}
            </For>
          </Menu.SubContent>
        </Menu.Portal>
      </Menu.Sub>
    </Show>
  )
}

/**
 * Needs just these three fields, so that a folder outside the project list can be shown from its
 * `worktree` alone.
 */
const ProjectName = (props: { project: Pick<PromptProject, "name" | "worktree" | "icon"> }) => (
  <>
    <ProjectAvatar
      fallback={displayName(props.project)}
      src={getProjectAvatarSource(props.project.icon)}
      variant={getProjectAvatarVariant(props.project.icon?.color)}
    />
    <span data-slot="project-name">{displayName(props.project)}</span>
  </>
)

/**
 * Spread these before any handler that should differ, as the submenu trigger does with
 * `onPointerMove`: the later property wins.
 */
const optionProps = (controller: PromptProjectController, key: string) => ({
  id: key,
  "data-option-key": key,
  // A getter, so that it is read again when the active option changes. A plain value would keep
  // the state from when the option was created.
  get "data-active"() {
    return flag(controller.active() === key)
  },
  // Covers focus that arrives by keyboard, for example when Tab in the search field moves it to
  // the active option.
  onFocus: () => controller.setActive(key),
  onPointerMove(event: PointerEvent) {
    // Keeps the focus in the search field.
    event.preventDefault()
    // Since the focus doesn't follow the pointer, the active option has to be set here.
    controller.setActive(key)
  }
})

/**
 * The press may land on the icon or the name inside the button, so its ancestors are searched too.
 */
const isTrigger = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-action="prompt-project"]') !== null

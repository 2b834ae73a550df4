// The buttons and menus in the bottom row of the message box.

import { For, type JSX, type ParentProps, Show, splitProps } from "solid-js"
import { Button, type ButtonProps, IconButton } from "#renderer/kit/control/button.tsx"
import { Keybind } from "#renderer/kit/display/chip.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import "./controls.css"

interface Controlled {
  controller: PromptController
}

/**
 * Shared by the add menu and the select menus, which sit in the same row and open upwards. "as
 * const" keeps the placement a literal type and not a plain string.
 */
const menuPlacement = { placement: "top-start", gutter: 6 } as const

/**
 * Attaching a file calls the controller's pick directly. The other entries only dispatch an event,
 * and the controller's state decides what opens.
 */
export function PromptInputAddMenu(props: Controlled) {
  const command = useCommand()
  const { t } = useLanguage()
  // "as const" keeps the labels and events as literal types, so that t() and dispatch() can check
  // each of them.
  const entries = [
    { label: "ui.promptInput.commands", shortcut: "/", event: "commands.open" },
    { label: "ui.promptInput.context", shortcut: "@", event: "context.open" },
    { label: "ui.promptInput.shell", shortcut: "!", event: "mode.shell" }
  ] as const
  return (
    <Hint title={t("ui.promptInput.add")} keybind={command.keybindParts("file.attach")}>
      <Menu {...menuPlacement}>
        <Menu.Trigger
          as={IconButton}
          data-action="prompt-attach"
          icon="plus"
          variant="ghost"
          aria-label={t("ui.promptInput.add")}
        />
        <FocusReturningMenu onClose={props.controller.restoreFocus}>
          <Menu.Item shortcut={command.keybind("file.attach")} onSelect={props.controller.pick}>
            {t("prompt.action.attachFile")}
          </Menu.Item>
          <Menu.Separator />
          <For each={entries}>
            {(entry) => (
              <Menu.Item
                deferSelect
                shortcut={entry.shortcut}
                onSelect={() => props.controller.dispatch({ type: entry.event })}
              >
                {t(entry.label)}
              </Menu.Item>
            )}
          </For>
        </FocusReturningMenu>
      </Menu>
    </Hint>
  )
}

/**
 * A button with a radio menu for choosing one of several strings. The component holds no choice of
 * its own: onSelect reports the new value, and the button changes only when the caller passes a
 * new "current".
 */
export function PromptInputSelect(props: {
  /** The trigger's `data-action`. */
  action: string
  /**
   * Used for the tooltip, and also as the start of the button's accessible name, before the
   * current label.
   */
  title: string
  keybind: readonly string[]
  options: readonly string[]
  /**
   * May return a name in lower case, as the first letter is capitalised before it is shown.
   */
  labelOf: (option: string) => string
  /** Shown below the label. */
  noteOf?: (option: string) => string | undefined
  /**
   * Also passed to labelOf, which must therefore accept it even if it is not among the options.
   */
  current: string
  currentIcon?: JSX.Element
  disabled?: boolean
  onSelect: (option: string) => void
  /**
   * Expected to put the focus back in the prompt. It is not called on every closing: returnFocus
   * leaves it out when the user has already moved to another control.
   */
  onClose: () => void
}) {
  // Changes only a lower-case first letter: "high" becomes "High", while "GPT" or "3x" stay as
  // they are. The "u" flag is needed for \p{Ll}, and makes a letter outside the basic plane match
  // as a whole.
  const labelOf = (option: string) => props.labelOf(option).replace(/^\p{Ll}/u, (letter) => letter.toUpperCase())
  // An option whose note is undefined or empty shows its plain label. Otherwise label and note are
  // stacked, and note() stays reactive within the row.
  return (
    <Hint title={props.title} keybind={props.keybind}>
      <Menu {...menuPlacement}>
        <Menu.Trigger
          as={ChoiceButton}
          data-action={props.action}
          aria-label={`${props.title} ${labelOf(props.current)}`}
          text={labelOf(props.current)}
          disabled={props.disabled}
        >
          {props.currentIcon}
        </Menu.Trigger>
        <FocusReturningMenu onClose={props.onClose}>
          <Menu.RadioGroup value={props.current} onChange={(option) => props.onSelect(option)}>
            <For each={props.options}>
              {(option) => (
                <Menu.RadioItem value={option} closeOnSelect>
                  <Show when={props.noteOf?.(option)} fallback={labelOf(option)}>
                    {(note) => (
                      <>
                        <Menu.ItemLabel as="div">{labelOf(option)}</Menu.ItemLabel>
                        <Menu.ItemDescription as="div">{note()}</Menu.ItemDescription>
                      </>
                    )}
                  </Show>
                </Menu.RadioItem>
              )}
            </For>
          </Menu.RadioGroup>
        </FocusReturningMenu>
      </Menu>
    </Hint>
  )
}

/**
 * One button for sending and stopping. Which of the two it does depends on the controller's state
 * at the time of the click.
 */
export function PromptInputSubmitButton(props: Controlled) {
  const { t } = useLanguage()
  const isShell = () => props.controller.mode() === "shell"
  // Stops only if there is nothing to send. While the agent works, a box with "also add a test" in
  // it shows "send", and clearing the text turns the button back to "stop".
  const isStopping = () => props.controller.working() && props.controller.blank()
  const label = () => t(isStopping() ? "prompt.action.stop" : "prompt.action.send")

  // detail is the click count of the browser. A press by keyboard has 0 and a single click 1, so
  // both pass, and only the further clicks of a series are dropped.
  function click({ detail }: MouseEvent) {
    // The second click of a double click on "send" would press "stop".
    if (detail > 1) return
    // Chosen before the focus moves, so that it matches the button the user has pressed. The
    // function is called without its object, so neither stop nor submit may depend on "this".
    const act = isStopping() ? props.controller.stop : props.controller.submit
    // The button is about to be disabled, which would lose the focus.
    props.controller.restoreFocus()
    void act()
  }

  // An empty box disables the button unless there is work to stop. The stop icon takes precedence
  // over the shell icon, and in shell mode the button is left out of the tab order.
  return (
    <Hint title={label()} keybind={[t(isStopping() ? "common.key.esc" : "common.key.enter")]}>
      <IconButton
        data-action="prompt-submit"
        variant="contrast"
        icon={isStopping() ? "stop" : isShell() ? "arrow-undo-down" : "arrow-up"}
        disabled={props.controller.blank() && !isStopping()}
        tabIndex={isShell() ? -1 : undefined}
        aria-label={label()}
        onClick={click}
      />
    </Hint>
  )
}

/** Shows that the next input is a shell command, with a button to leave this mode. */
export function ShellMode(props: Controlled) {
  const { t } = useLanguage()
  // The focus moves first, because the change of mode removes the pressed button, and the focus
  // would be lost with it.
  function leaveShellMode() {
    props.controller.restoreFocus()
    props.controller.dispatch({ type: "mode.normal" })
  }
  return (
    <Show when={props.controller.mode() === "shell"}>
      <div data-slot="choices">
        <span data-slot="shell-mode">
          <Icon name="console" size="small" />
          {t("ui.promptInput.shell")}
        </span>
        <Button variant="ghost-muted" size="compact" onClick={leaveShellMode}>
          {t("common.cancel")}
        </Button>
      </div>
    </Show>
  )
}

/** A button that shows the current choice after its children. */
export function ChoiceButton(props: ButtonProps & { text: string }) {
  // "text" and "children" are taken out so that the rest, including what a menu trigger passes in,
  // can go to the button unchanged. splitProps keeps the props reactive, which destructuring would
  // not.
  const [own, rest] = splitProps(props, ["text", "children"])
  return (
    <Button {...rest} variant="ghost-muted" size="compact" data-choice>
      {own.children}
      <span data-slot="button-label">{own.text}</span>
      <Icon data-slot="chevron" name="chevron-down" size="small" />
    </Button>
  )
}

/**
 * Wraps a control in a tooltip with its title and keys. An empty keybind list leaves only the
 * title, so a command without a shortcut needs no special case.
 */
export const Hint = (props: ParentProps<{ title: string; keybind: readonly string[] }>) => (
  <Tooltip
    placement="top"
    value={
      <span data-slot="tooltip-keybind">
        {props.title}
        <Show when={props.keybind.length > 0}>
          <Keybind keys={props.keybind} variant="ghost" />
        </Show>
      </span>
    }
  >
    {props.children}
  </Tooltip>
)

/**
 * The content of both menus. It is rendered in a portal, outside the message box in the document,
 * and hands the closing event to returnFocus together with the caller's way of focusing the
 * prompt.
 */
const FocusReturningMenu = (props: ParentProps<{ onClose: () => void }>) => (
  <Menu.Portal>
    <Menu.Content style={{ "min-width": "180px" }} onCloseAutoFocus={(event) => returnFocus(event, props.onClose)}>
      {props.children}
    </Menu.Content>
  </Menu.Portal>
)

/** Handles the closing of a menu beside the editor. Focuses the editor, unless the user has clicked another control. */
export function returnFocus(event: Event, focusPrompt = () => focusEditor(activeEditor())) {
  // Keeps the menu from placing the focus itself, so that the check below alone decides where it
  // goes.
  event.preventDefault()
  const focused = document.activeElement
  // The focus is free if it fell back to the body, is still in the menu, or is on a menu trigger
  // that is closed. An expanded trigger means that the user has opened the next menu, which must
  // keep the focus. A text field elsewhere matches none of these and keeps it as well.
  if (focused === document.body || focused?.closest('[role="menu"], [aria-haspopup]:not([data-expanded])'))
    focusPrompt()
}

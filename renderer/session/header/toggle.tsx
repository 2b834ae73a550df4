import { IconButton } from "#renderer/kit/control/button.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface PanelToggleProps {
  /** The command that provides the label and the shortcut. */
  command: `${"review" | "terminal" | "fileTree"}.toggle`
  icon: IconName
  /** The id of the panel's element. */
  controls: string
  opened: boolean
  /** The default runs the command. */
  onToggle?: () => void
}

export function PanelToggle(props: PanelToggleProps) {
  const command = useCommand()
  const { t } = useLanguage()
  const label = () => t(`command.${props.command}`)
  return (
    <TooltipKeybind placement="bottom" title={label()} keybind={command.keybind(props.command)}>
      <IconButton
        variant="ghost-muted"
        icon={props.icon}
        {...(props.opened && { state: "pressed" })}
        aria-label={label()}
        aria-expanded={props.opened}
        aria-controls={props.controls}
        onClick={() => (props.onToggle ? props.onToggle() : command.trigger(props.command))}
      />
    </TooltipKeybind>
  )
}

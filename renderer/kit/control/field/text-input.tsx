import { children, type ComponentProps, type JSX, Show, splitProps } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { flag } from "#renderer/kit/part.ts"
import "./field.css"

interface TextInputProps extends ComponentProps<"input"> {
  /** 28 and 32 px high. */
  appearance?: "base" | "large"
  leadingIcon?: JSX.Element
  numeric?: boolean
  invalid?: boolean
  /** Replaces the copy button. Clearing and copying are up to the handlers. */
  showClearButton?: boolean
  showCopyButton?: boolean
  clearLabel?: string
  copyLabel?: string
  onClearClick?: (event: MouseEvent) => void
  onCopyClick?: (event: MouseEvent) => void
}

/** Classes apply to the frame, all other attributes to the input. */
export function TextInput(props: TextInputProps) {
  const { t } = useI18n()
  const [frame, button, rest] = splitProps(
    props,
    ["appearance", "leadingIcon", "numeric", "invalid", "class", "classList"],
    ["showClearButton", "showCopyButton", "clearLabel", "copyLabel", "onClearClick", "onCopyClick"]
  )
  const leadingIcon = children(() => frame.leadingIcon)
  const hasClearButton = () => button.showClearButton
  let label!: HTMLLabelElement
  return (
    <div
      data-component="text-input-v2"
      data-appearance={frame.appearance ?? "base"}
      data-disabled={flag(rest.disabled)}
      data-invalid={flag(frame.invalid)}
      data-numeric={flag(frame.numeric)}
      data-leading-icon={flag(leadingIcon())}
      classList={{ ...frame.classList, [frame.class ?? ""]: true }}
    >
      {/* A label, so that a click on the icon focuses the input. */}
      <label ref={label} data-slot="text-input-v2-value">
        <Show when={leadingIcon()}>
          <span data-slot="text-input-v2-leading-icon">{leadingIcon()}</span>
        </Show>
        <input
          data-slot="text-input-v2-input"
          aria-invalid={frame.invalid || undefined}
          {...rest}
          type={rest.type ?? "text"}
        />
      </label>
      <Show when={hasClearButton() || button.showCopyButton}>
        <IconButton
          data-slot="text-input-v2-icon-button"
          variant="ghost-muted"
          size="small"
          icon={hasClearButton() ? "xmark-small" : "copy"}
          aria-label={
            hasClearButton() ? (button.clearLabel ?? t("ui.common.clear")) : (button.copyLabel ?? t("ui.message.copy"))
          }
          disabled={rest.disabled}
          onClick={(event) => {
            if (!hasClearButton()) return button.onCopyClick?.(event)
            button.onClearClick?.(event)
            // The user will want to type again after clearing the field.
            label.control?.focus()
          }}
        />
      </Show>
    </div>
  )
}

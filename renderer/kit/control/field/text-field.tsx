import { TextField as Base } from "@kobalte/core/text-field"
import { type ComponentProps, type JSX, Show, splitProps } from "solid-js"
import { createCopy } from "#renderer/kit/clipboard.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import "./field.css"

type Field = HTMLInputElement | HTMLTextAreaElement

export interface TextFieldProps
  extends
    Omit<JSX.HTMLAttributes<Field>, "onChange" | "onInput" | "ref" | "children">,
    Pick<ComponentProps<"input">, "name" | "type" | "placeholder" | "autocomplete" | "maxLength" | "pattern"> {
  ref?: (element: Field) => void
  value?: string
  defaultValue?: string
  onChange?: (value: string) => void
  validationState?: "valid" | "invalid"
  required?: boolean
  disabled?: boolean
  readOnly?: boolean
  label?: JSX.Element
  hideLabel?: boolean
  description?: JSX.Element
  /** Shows while `validationState` is "invalid". */
  error?: JSX.Element
  variant?: "normal" | "ghost"
  /** The field grows with its text. */
  multiline?: boolean
  /** A click anywhere in the field copies its value. */
  copyable?: boolean
  copyKind?: "link"
}

/** Firefox and password managers ignore "off", and would fill in the key of another provider. */
const neverFilled = {
  autocomplete: "new-password",
  "data-1p-ignore": "",
  "data-bwignore": "",
  "data-lpignore": "true"
} as const

/** A field of a form, with its label, description and error. */
export function TextField(props: TextFieldProps) {
  const { t } = useI18n()
  const [root, own, rest] = splitProps(
    props,
    ["name", "value", "defaultValue", "onChange", "validationState", "required", "disabled", "readOnly"],
    ["label", "hideLabel", "description", "error", "variant", "multiline", "copyable", "copyKind"]
  )
  const { copied, copy } = createCopy()
  const isLink = () => own.copyKind === "link"
  const copyLabel = () =>
    t(copied() ? "ui.textField.copied" : isLink() ? "ui.textField.copyLink" : "ui.textField.copyToClipboard")
  return (
    <Base data-component="input" data-variant={own.variant ?? "normal"} {...root}>
      <Show when={own.label}>
        {(label) => (
          <Base.Label data-slot="input-label" classList={{ "sr-only": own.hideLabel }}>
            {label()}
          </Base.Label>
        )}
      </Show>
      <div data-slot="input-wrapper" onClick={() => own.copyable && void copy(root.value ?? root.defaultValue ?? "")}>
        <Show
          when={own.multiline}
          fallback={<Base.Input data-slot="input-input" {...rest} {...(rest.type === "password" && neverFilled)} />}
        >
          <Base.TextArea data-slot="input-input" {...rest} />
        </Show>
        <Show when={own.copyable}>
          <Tooltip value={copyLabel()} placement="top" forceOpen={copied()} skipDelayDuration={0}>
            <IconButton
              data-slot="input-copy-button"
              variant="ghost-muted"
              size="small"
              tabIndex={-1}
              icon={copied() ? "check" : isLink() ? "link" : "copy"}
              aria-label={copyLabel()}
            />
          </Tooltip>
        </Show>
      </div>
      <Show when={own.description}>
        {(description) => <Base.Description data-slot="input-description">{description()}</Base.Description>}
      </Show>
      <Base.ErrorMessage data-slot="input-error">{own.error}</Base.ErrorMessage>
    </Base>
  )
}

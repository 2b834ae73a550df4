import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"

interface SearchFieldProps {
  label: string
  value: string
  autofocus?: boolean
  disabled?: boolean
  /** The id of the row that the keys act on. */
  activeID?: string | undefined
  /** Not called while an input method is composing. */
  onChange: (text: string) => void
  onKeyDown?: (event: KeyboardEvent) => void
}

export const SearchField = (props: SearchFieldProps) => (
  <TextInput
    autofocus={props.autofocus}
    disabled={props.disabled}
    appearance="large"
    spellcheck={false}
    autocomplete="off"
    autocorrect="off"
    autocapitalize="off"
    leadingIcon={<Icon name="magnifying-glass" />}
    aria-label={props.label}
    aria-activedescendant={props.activeID}
    placeholder={props.label}
    value={props.value}
    onInput={(event) => event.isComposing || props.onChange(event.currentTarget.value)}
    onCompositionEnd={(event) => props.onChange(event.currentTarget.value)}
    onKeyDown={(event) => props.onKeyDown?.(event)}
    showClearButton={props.value !== ""}
    onClearClick={() => props.onChange("")}
  />
)

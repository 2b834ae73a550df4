// Components that the settings pages are made of.

import { type JSX, type ParentProps, Show, splitProps } from "solid-js"
import { SettingsForm, SettingsList, SettingsRow, SettingsSection } from "#renderer/kit/control/settings-form.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { Select, type SelectProps } from "#renderer/kit/menu/select.tsx"
import "./settings-page.css"

interface RowTexts {
  title: string
  "data-action"?: string | undefined
  description?: JSX.Element
}

/** `actions` are shown beside the title. `search` stays in view below it. */
export const SettingsPage = (props: ParentProps<{ title: string; actions?: JSX.Element; search?: JSX.Element }>) => (
  <div data-component="settings-page">
    <header>
      <h2>{props.title}</h2>
      {props.actions}
    </header>
    {props.search}
    <SettingsForm>{props.children}</SettingsForm>
  </div>
)

export const Section = (props: ParentProps<{ title: string }>) => (
  <SettingsSection title={props.title}>
    <SettingsList>{props.children}</SettingsList>
  </SettingsSection>
)

export const SwitchRow = (
  props: RowTexts & { checked: boolean; disabled?: boolean; onChange: (on: boolean) => void }
) => (
  <SettingsRow label={props.title} description={props.description}>
    <Switch
      hideLabel
      data-action={props["data-action"]}
      checked={props.checked}
      disabled={props.disabled ?? false}
      onChange={props.onChange}
    >
      {props.title}
    </Switch>
  </SettingsRow>
)

export function SelectRow<Option>(props: RowTexts & SelectProps<Option> & { before?: JSX.Element }) {
  const [row, select] = splitProps(props, ["title", "description", "before"])
  return (
    <SettingsRow label={row.title} description={row.description}>
      {row.before}
      <Select appearance="inline" gutter={6} aria-label={row.title} {...select} />
    </SettingsRow>
  )
}

export const EmptyList = (props: { message: string; search?: string }) => (
  <p data-slot="settings-empty" role="status">
    {props.message}
    <Show when={props.search}>{(text) => <q>{text()}</q>}</Show>
  </p>
)

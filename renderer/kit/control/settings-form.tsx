import { type ComponentProps, type JSX, type ParentProps, Show } from "solid-js"
import "./settings-form.css"

export const SettingsForm = (props: ComponentProps<"div">) => <div data-component="settings-form" {...props} />

export const SettingsSection = (props: ParentProps<{ title: string }>) => (
  <section data-slot="settings-section" aria-label={props.title}>
    <h3>{props.title}</h3>
    {props.children}
  </section>
)

/** A frame around related rows. */
export const SettingsList = (props: ComponentProps<"div">) => <div data-slot="settings-list" {...props} />

/** The control needs an accessible name of its own: repeat the label there, hidden. */
export const SettingsRow = (props: ParentProps<{ label: JSX.Element; description?: JSX.Element }>) => (
  <div data-slot="settings-field">
    <span data-slot="settings-label">{props.label}</span>
    <div data-slot="settings-control">{props.children}</div>
    <Show when={props.description}>{(text) => <SettingsDescription>{text()}</SettingsDescription>}</Show>
  </div>
)

export const SettingsDescription = (props: ParentProps) => <p data-slot="settings-description">{props.children}</p>

// What stands in the place of a list, or above it.

import { type JSX, type ParentProps, Show } from "solid-js"
import { createDelayedPending, LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./library.css"

export const LibraryFailure = (props: ParentProps<{ action?: JSX.Element }>) => (
  <div data-component="library-failure" role="alert">
    <Icon name="circle-alert" />
    <p>{props.children}</p>
    {props.action}
  </div>
)

export const LibraryEmpty = (props: ParentProps<{ icon: IconName; action?: JSX.Element }>) => (
  <div data-component="library-empty">
    <Icon name={props.icon} size="large" />
    <p>{props.children}</p>
    {props.action}
  </div>
)

export function LibraryLoading(props: ParentProps) {
  const [{ t }, lasts] = [useLanguage(), createDelayedPending(() => true)]
  return (
    <div data-component="library-empty">
      <Show when={lasts()}>
        <LoadingStatusV2>{props.children ?? t("common.loading")}</LoadingStatusV2>
      </Show>
    </div>
  )
}

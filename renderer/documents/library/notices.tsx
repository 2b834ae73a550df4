// What stands in the place of a list, or above it.

import type { JSX, ParentProps } from "solid-js"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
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
  const { t } = useLanguage()
  return (
    <div data-component="library-empty">
      <DelayedLoadingStatus>{props.children ?? t("common.loading")}</DelayedLoadingStatus>
    </div>
  )
}

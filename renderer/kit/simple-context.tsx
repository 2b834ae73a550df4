import { createContext, type ParentProps, Show, useContext } from "solid-js"

/** Creates a context with its hooks. The children wait for the value's `ready`, unless `gate` is false. */
export function createSimpleContext<Value extends object, Props extends object = object>(definition: {
  name: string
  init: (props: ParentProps<Props>) => Value
  gate?: boolean
}) {
  const Context = createContext<Value>()

  function provider(props: ParentProps<Props>) {
    const value = definition.init(props)
    const ready = () => {
      const ready = "ready" in value ? value.ready : undefined
      return typeof ready === "function" ? Boolean(ready()) : ready === undefined || Boolean(ready)
    }
    return (
      <Show when={definition.gate === false || ready()}>
        <Context.Provider value={value}>{props.children}</Context.Provider>
      </Show>
    )
  }

  function use() {
    const value = useContext(Context)
    if (!value) throw new Error(`${definition.name} context must be used within a context provider`)
    return value
  }

  /** For views that are also rendered outside the provider. */
  const useOptional = () => useContext(Context)

  return { provider, use, useOptional }
}

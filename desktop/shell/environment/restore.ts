/**
 * Gives the function that takes back what has changed in the environment since. To be called before the app starts anew:
 * the next one would take the relay to the system's proxy, which ends with this one, for a proxy that the user has named.
 */
export function rememberEnvironment() {
  const earlier = { ...process.env }
  return () => {
    for (const name of Object.keys(process.env)) if (!(name in earlier)) delete process.env[name]
    Object.assign(process.env, earlier)
  }
}

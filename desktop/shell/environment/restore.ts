/**
 * Gives the function that takes back what has changed in the environment since. To be called before the app starts anew:
 * the next one would take the relay to the system's proxy, which ends with this one, for a proxy that the user has named.
 */
export function rememberEnvironment(environment = process.env) {
  const earlier = { ...environment }
  return () => {
    for (const name of Object.keys(environment)) if (!(name in earlier)) delete environment[name]
    Object.assign(environment, earlier)
  }
}

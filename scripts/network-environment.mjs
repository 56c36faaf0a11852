/** The local AOS, also by the name that every development VM has in its own hosts file. */
const LOCAL_HOSTS = ['localhost', '127.0.0.1', '.onebox.dynamics.com']

/**
 * Returns the environment for programs that use the network of a company, which adds its own certificates to the
 * system's store and may require a proxy. Node 22.19 and later reads the store, and 22.21 and later uses the proxy of
 * `HTTPS_PROXY` for `fetch`; earlier versions ignore these variables.
 */
export function networkEnvironment(environment = process.env) {
  const hasProxy = ['HTTPS_PROXY', 'https_proxy', 'HTTP_PROXY', 'http_proxy'].some(
    (name) => environment[name],
  )
  const direct = environment.no_proxy || environment.NO_PROXY
  // A list that is just "*" turns the proxy off.
  const noProxy = direct?.trim() === '*' ? direct : [direct, ...LOCAL_HOSTS].filter(Boolean).join(',')
  return {
    NODE_USE_SYSTEM_CA: '1',
    // Without a proxy, Node would only warn that the feature is new.
    ...(hasProxy && { NODE_USE_ENV_PROXY: '1' }),
    ...environment,
    NO_PROXY: noProxy,
    // Elsewhere than on Windows this is another variable, and it comes first.
    ...(process.platform !== 'win32' && { no_proxy: noProxy }),
  }
}

const MASK = '***'

/** Replaces a secret in a stream of text, also where it is split across chunks. Without one, text passes as it is. */
export function createSecretMask(secret: string | undefined, onText: (text: string) => void) {
  let held = ''

  return {
    write(chunk: string) {
      if (!secret) return onText(chunk)
      const text = (held + chunk).replaceAll(secret, MASK)
      // Holds back only what may be the start of the secret, so that a prompt without a line break still shows.
      let end = Math.max(0, text.length - secret.length + 1)
      while (!secret.startsWith(text.slice(end))) end++
      held = text.slice(end)
      if (end > 0) onText(text.slice(0, end))
    },
    end() {
      if (held) onText(held)
    },
  }
}

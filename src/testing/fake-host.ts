import type { Page } from 'puppeteer-core'
import type { CallName, Payload, PushName, RequestName, Response } from './fake-bridge'

/** Controls the fake bridge of a test page from Node. Inside the page, use `answers`, `calls` and `push`. */
export function fakeHost(page: Page) {
  return {
    /** Sets the response to every later request of this member. */
    answer: <M extends RequestName>(member: M, response: Response<M>) =>
      page.evaluate((entry) => void Object.assign(answers, entry), { [member]: response }),
    /** Resolves when the listeners have run, and whatever they do with responses that are ready. */
    push: <M extends PushName>(member: M, ...payload: Payload<M>) =>
      page.evaluate(
        (args) => {
          Reflect.apply(push, window, args)
          return new Promise<void>((resolve) => setTimeout(resolve))
        },
        [member, ...payload] as unknown[],
      ),
    /** Returns the arguments of each call to this member, oldest first. */
    called: (member: CallName) =>
      page.evaluate((member) => calls.filter(([name]) => name === member).map(([, ...args]) => args), member),
  }
}

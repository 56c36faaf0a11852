import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'
import { messageText } from '../dom/shown-text'
import { type ButtonProps, formButton } from './buttons'
import { type FrameOptions, openDialogFrame } from './dialog-frame'
import { type InputProps, textInput } from './fields'

interface QuestionOptions extends Pick<FrameOptions, 'id' | 'title' | 'ids' | 'classes' | 'signal'> {
  /** The label defaults to "OK". */
  okButton?: ButtonProps & { label?: string }
  /** The label defaults to "Cancel". */
  cancelButton?: ButtonProps & { label?: string }
}

/** Resolves to true for the OK button, which has the focus, and to false for every other way of closing. */
export function confirmDialog({
  message,
  ...options
}: QuestionOptions & { message?: string }): Promise<boolean> {
  return ask(options, messageContent(message))
}

/** Asks before closing a form that has entries. */
export function confirmDiscard(title: string, id = 'discard-overlay'): Promise<boolean> {
  return confirmDialog({ id, title, okButton: { label: 'Discard' } })
}

interface PromptOptions extends QuestionOptions {
  input?: InputProps
  message?: string
  /**
   * Does what the text is for, before the dialog closes. If it returns a reason why that has failed, the dialog shows the
   * reason and stays open with the text.
   */
  submit?(text: string): Promise<string | undefined>
}

/** Asks for one line of text. Resolves to the trimmed text, which may be empty, or to null when cancelled. */
export async function promptDialog({
  input: inputProps,
  message,
  submit,
  ...options
}: PromptOptions): Promise<string | null> {
  const input = textInput({ ariaLabel: options.title, ...inputProps })
  const accepted = ask(
    options,
    [...messageContent(message), input],
    submit && (() => submit(input.value.trim())),
  )
  input.select()
  return (await accepted) ? input.value.trim() : null
}

function messageContent(message: string | undefined): HTMLElement[] {
  return message ? [h('p', { className: 'dialog-message' }, messageText(message))] : []
}

function ask(
  { okButton = {}, cancelButton = {}, ...options }: QuestionOptions,
  content: HTMLElement[],
  submit?: () => Promise<string | undefined>,
): Promise<boolean> {
  const { label: okLabel = 'OK', ...okProps } = okButton
  const { label: cancelLabel = 'Cancel', ...cancelProps } = cancelButton
  return new Promise((resolve) => {
    let isAccepted = false
    const accept = async () => {
      const failure = submit && (await dialog.whileBusy(okButton, 'working…', submit))
      if (failure) return dialog.showFailure(failure, dialog.parts.body.querySelector('input') ?? undefined)
      isAccepted = true
      dialog.close()
    }
    const okButton = formButton(okLabel, {
      ...okProps,
      primary: true,
      onclick: () => void accept().catch(reportUnexpected),
    })
    const dialog = openDialogFrame({
      ...options,
      content,
      buttons: [okButton, formButton(cancelLabel, { ...cancelProps, onclick: () => dialog.requestClose() })],
      submitOnEnter: true,
      hasStatusLine: submit !== undefined,
      // One line is typed again faster than a question about it is answered.
      canClose: () => true,
      onClose: () => resolve(isAccepted),
    })
  })
}

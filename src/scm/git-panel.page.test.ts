/*
 * Drives the git panels in a browser page where the host is simulated: `answers` holds the reply
 * to each request, `calls` records the requests, and `push` delivers events. The tests share one
 * page and run in order, so the repository shown, the replies and the typed messages of one test
 * are the starting point of the next. Functions given to `page.evaluate` run in the page and can't
 * see variables of this file, which is why values are passed as arguments. Most checks poll,
 * because the panels redraw after asynchronous requests.
 */
import { expect, test } from 'vitest'
import type { GitStatusResult } from '../../host/git/channels'
import { emptyState } from '../../host/git-remote/remote-ops'
import { openPageWith } from '../testing/open-page-with'
import type * as panelModule from './git-panel'
import type * as remoteModule from './git-remote-panel'

/**
 * Types only: the page provides these names as globals, and they are used just in functions that
 * run there.
 */
declare const { createGitPanel }: typeof panelModule
declare const { createGitRemotePanel }: typeof remoteModule
/**
 * A test calls these functions to end a pending request at the moment it chooses. `remoteRoot` is
 * read again for each remote state, so changing it switches the simulated repository.
 */
declare global {
  var finishSlowStatus: () => void
  var failToStage: () => void
  var remoteRoot: string
  var finishPush: () => void
}

const page = await openPageWith('scm/git-panel', 'scm/git-remote-panel')
const textOf = (selector: string) => page.$eval(selector, ({ textContent }) => textContent)
/**
 * Calls the element's own `click()`, which needs no mouse position but does nothing on a disabled
 * button. Tests therefore wait for `:enabled` where a button may still be disabled.
 */
const click = (selector: string) => page.$eval(selector, (element) => (element as HTMLElement).click())
/**
 * Setting `value` from a script fires no event, so the input event is sent by hand; the panel
 * would otherwise not learn of the text.
 */
const writeMessage = (text: string) =>
  page.$eval(
    'textarea#git-commit-message',
    (box, text) => {
      box.value = text
      box.dispatchEvent(new Event('input'))
    },
    text,
  )
/**
 * Gives the matching requests as recorded, the name first and then the arguments. They add up
 * across tests until `calls` is emptied.
 */
const callsOf = (member: string) =>
  page.evaluate((member) => calls.filter(([name]) => name === member), member)

await page.evaluate(
  (state) => {
    // The file is named after the root, "/first" giving "first.xml", so the first row tells which
    // repository is shown.
    const statusOf = (root = ''): GitStatusResult => {
      const files = [{ path: `${root.slice(1)}.xml`, status: 'modified' as const }]
      return {
        isRepo: true,
        root,
        branch: 'main',
        files,
        staged: [],
        unstaged: files,
        conflicts: [],
        merging: false,
      }
    }
    // Follows the pushed workspace changes, so that `git.repository` answers with the folder that
    // was pushed last.
    let workspace = '/first'
    window.tarnForge.workspace.onChanged(({ root }) => (workspace = root ?? ''))
    // A reply that is a function is computed for each request. The status of "/slow" stays pending
    // until a test calls `finishSlowStatus`; other roots are answered at once.
    Object.assign(answers, {
      'workspace.get': { root: '/first', name: null },
      'git.repository': () => ({ root: workspace, origin: 'workspace' }),
      'git.status': (root: string) =>
        root === '/slow'
          ? new Promise((resolve) => (window.finishSlowStatus = () => resolve(statusOf(root))))
          : statusOf(root),
      'git.branch': { isRepo: true, current: 'main', branches: ['main'], inUse: ['main'] },
      'git.log': { isRepo: true, commits: [] },
      'gitRemote.prefs': { autoFetch: false },
      'gitRemote.state': state,
      'gitRemote.sync': { ok: false, kind: 'diverged', error: 'pull failed (diverged)', stderr: ' ', state },
    })
    // In place of opening an editor, the path is written to the page's title, where a test can
    // read it.
    document.body.append(
      createGitPanel(createGitRemotePanel(), async (path) => void (document.title = path)).element,
    )
  },
  { ...emptyState('/metadata'), isRepo: true, branch: 'main', upstream: 'origin/main', ahead: 1 },
)

test('a late status is dropped, and questions and results stay with their repository', async () => {
  await expect.poll(() => textOf('.git-file .row-path')).toBe('first.xml')
  await writeMessage('for the first')
  // Keeps the stage request pending, so that its failure can arrive after the panel has moved to
  // another repository.
  await page.evaluate(() => {
    answers['git.stage'] = () =>
      new Promise((resolve) => {
        window.failToStage = () => resolve({ isRepo: true, ok: false, error: 'locked' })
      })
  })
  await click('[title="Stage"]')
  // Opens a question about "/first", which has to vanish with that repository.
  await click('[title="Discard changes"]')
  // The second change comes while the status of "/slow" is pending, so "/last" is shown before the
  // older request is answered.
  await page.evaluate(() => {
    for (const root of ['/slow', '/last']) push('workspace.onChanged', { root, name: null })
  })
  await expect.poll(() => textOf('.git-file .row-path')).toBe('last.xml')
  await page.evaluate(() => finishSlowStatus())
  expect(await textOf('.git-file .row-path')).toBe('last.xml')
  // The question was closed by the switch, and closing it counted as a cancel: no discard was
  // sent.
  expect([await page.$('#git-confirm'), await callsOf('git.discard')]).toEqual([null, []])

  // The result belongs to "/first", but "/last" is on show. It is therefore announced in a toast
  // that names its root, and the status line stays empty.
  await page.evaluate(() => failToStage())
  await expect.poll(() => textOf('.xpp-toast.error')).toBe('/first: locked')
  expect(await textOf('#git-status-line')).toBe('')
  expect(await callsOf('git.stage')).toEqual([['git.stage', ['first.xml'], '/first']])
})

test('text that was typed for one repository is not used in another', async () => {
  const message = () => page.$eval('#git-commit-message', (box) => (box as HTMLTextAreaElement).value)
  expect(await message()).toBe('')
  // The last option is the one for a new branch, and choosing it opens the name field.
  await page.select(
    '#git-branch-select',
    await page.$eval('#git-branch-select option:last-child', (o) => o.value),
  )
  const isNaming = () => page.$eval('#git-create-row', (row) => row.checkVisibility())
  expect(await isNaming()).toBe(true)
  // The draft returns with "/first" and is absent again in "/last". The name field, open at the
  // start, has to be closed by the first change and stay closed.
  for (const [root, text] of [
    ['/first', 'for the first'],
    ['/last', ''],
  ] as const) {
    await page.evaluate((root) => push('workspace.onChanged', { root, name: null }), root)
    await expect.poll(message).toBe(text)
    expect(await isNaming()).toBe(false)
  }
})

test('a git command elsewhere refreshes the panel, and a commit asks about unsaved edits', async () => {
  await page.evaluate(() => {
    const staged = [{ path: 'Last.xml', status: 'modified' as const }]
    const lists = { files: staged, staged, unstaged: [], conflicts: [], merging: false }
    answers['git.status'] = { isRepo: true, root: '/last', branch: 'main', ...lists }
    answers['git.unsaved'] = (paths) => paths ?? []
    // Text is added while the commit is under way: the box holds "x" and then "typed on" when the
    // reply arrives. Just the committed "x" may be removed, which the last check of this test
    // confirms.
    answers['git.commit'] = () => {
      const box = document.querySelector<HTMLTextAreaElement>('#git-commit-message')!
      box.value += '\ntyped on'
      box.dispatchEvent(new Event('input'))
      return { isRepo: true, ok: true, oid: '0123456789' }
    }
    push('git.onChanged')
  })
  await expect.poll(() => textOf('.git-group-header')).toContain('Staged Changes (1)')
  await writeMessage('x')
  // The first round cancels and the second agrees. The single recorded commit below shows that the
  // cancelled round sent nothing.
  for (const button of ['button:not(.primary)', '.primary']) {
    await click('#git-commit-button')
    await page.waitForSelector('#git-confirm')
    expect(await textOf('#git-confirm .dialog-message')).toContain('Last.xml')
    await click(`#git-confirm ${button}`)
    await expect.poll(() => page.$('#git-confirm')).toBeNull()
  }
  // The status line shows the first 8 characters of the id "0123456789".
  await expect.poll(() => textOf('#git-status-line')).toBe('committed 01234567')
  expect(await callsOf('git.commit')).toEqual([['git.commit', 'x', '/last', 'main']])
  expect(await page.$eval('#git-commit-message', (box) => (box as HTMLTextAreaElement).value)).toBe(
    'typed on',
  )
})

test('a commit right after a switch is made on the new branch, also before the panel is refreshed', async () => {
  await page.evaluate(() => {
    answers['git.unsaved'] = []
    answers['git.branch'] = { isRepo: true, current: 'main', branches: ['main', 'work'], inUse: ['main'] }
    answers['git.checkout'] = { isRepo: true, ok: true, current: 'work' }
    push('git.onChanged')
  })
  await page.waitForSelector('#git-branch-select option[value=work]')
  // Holds back the status that is read after the switch, so the panel still has the one that names
  // "main" while the commit is made.
  await page.evaluate(() => {
    const status = answers['git.status'] as GitStatusResult
    answers['git.status'] = () => new Promise((resolve) => (window.finishSlowStatus = () => resolve(status)))
  })
  await page.select('#git-branch-select', 'work')
  await expect.poll(() => textOf('#git-status-line')).toBe('switched to work')
  await writeMessage('y')
  await click('#git-commit-button')
  // The last argument is the branch the commit is meant for, and it has to be the new one already.
  // The commit of the previous test is still recorded, so this looks for one entry instead of
  // comparing the whole list.
  await expect.poll(() => callsOf('git.commit')).toContainEqual(['git.commit', 'y', '/last', 'work'])
  // The new reply is set before the held one is released, because the held one still says "main"
  // and later requests have to get "work". Emptying `calls` lets the following tests compare whole
  // lists of requests.
  await page.evaluate(() => {
    answers['git.status'] = {
      isRepo: true,
      root: '/last',
      branch: 'work',
      files: [],
      staged: [],
      unstaged: [],
      conflicts: [],
      merging: false,
    }
    window.finishSlowStatus()
    calls.length = 0
  })
})

test('an arrow key opens the branch list, and only Enter chooses in it', async () => {
  const isNaming = () => page.$eval('#git-create-row', (row) => row.checkVisibility())
  await page.focus('#git-branch-select')
  // End moves to the last option, the one for a new branch. Escape must leave without choosing it,
  // so the name field stays hidden; the same keys with Enter open it.
  for (const key of ['ArrowDown', 'End', 'Escape'] as const) await page.keyboard.press(key)
  expect(await isNaming()).toBe(false)
  for (const key of ['ArrowDown', 'End', 'Enter'] as const) await page.keyboard.press(key)
  expect(await isNaming()).toBe(true)
})

test('a second Enter, after the first has created the branch, only closes the name field', async () => {
  await page.evaluate(() => {
    // The host already reports "new" as the current branch, as it would after the first Enter.
    answers['git.branch'] = { isRepo: true, current: 'new', branches: ['main', 'new'], inUse: ['new'] }
    push('git.onChanged')
  })
  await expect.poll(() => textOf('#git-branch-label')).toBe('⎇ new')
  await page.select('#git-branch-select', '__create__')
  // The line break is typed as the Enter key, which submits the name.
  await page.type('#git-create-row input', 'new\n')
  await page.waitForSelector('#git-create-row', { hidden: true })
  // This relies on `calls` having been emptied after the earlier switch to "work".
  expect(await callsOf('git.checkout')).toEqual([])
})

test('on a detached HEAD, any branch can be chosen, and lost commits are named first', async () => {
  const commits = [{ oid: '01234567', message: 'only here', author: '', date: '' }]
  await page.evaluate((commits) => {
    // "rebased" is listed as in use although no branch is current, so it can be switched to but
    // must not be offered for deletion.
    const branches = ['main', 'rebased', 'work']
    answers['git.branch'] = { isRepo: true, current: null, branches, inUse: ['rebased'] }
    answers['git.log'] = { isRepo: true, commits }
    answers['git.unsharedCommits'] = { tip: '0123456789', count: 1, commits }
    answers['git.checkout'] = { isRepo: true, ok: true, current: 'main' }
    answers['git.deleteBranch'] = { isRepo: true, ok: true }
    push('git.onChanged')
  }, commits)
  await expect.poll(() => textOf('#git-branch-label')).toBe('⎇ (detached HEAD)')
  for (const button of ['button:not(.primary)', '.primary']) {
    // An empty value means that no option is selected. The second round also proves that a
    // cancelled switch clears the selection again, without which choosing "main" would be no
    // change.
    expect(await page.$eval('#git-branch-select', (select) => (select as HTMLSelectElement).value)).toBe('')
    await page.select('#git-branch-select', 'main')
    await page.waitForSelector('#git-confirm')
    expect(await textOf('#git-confirm .dialog-message')).toContain('01234567 only here')
    await click(`#git-confirm ${button}`)
    await page.waitForSelector('#git-confirm', { hidden: true })
  }
  const switched = ['git.checkout', 'main', false, '/last']
  // Two rounds but one request: the cancelled one sent none. `git.branch` still answers with a
  // detached HEAD, so the next steps start from there again.
  await expect.poll(() => callsOf('git.checkout')).toEqual([switched])

  await page.select('#git-branch-select', '__create__')
  // Typing the name of an existing branch is a switch too, so the same question about lost commits
  // has to appear.
  await page.type('#git-create-row input', 'main\n')
  await page.waitForSelector('#git-confirm')
  expect(await textOf('#git-confirm .dialog-message')).toContain('01234567 only here')
  await click('#git-confirm .primary')
  await expect.poll(() => textOf('#git-status-line')).toBe('main already exists: switched to it')
  // The third item is false both times, so the typed name was not sent as a branch to create.
  expect(await callsOf('git.checkout')).toEqual([switched, switched])

  await click('#git-branch-delete')
  // Nothing is chosen yet, so Delete has to be disabled.
  await page.waitForSelector('#git-confirm .primary:disabled')
  // The texts of the options run together: the placeholder, "main" and "work", without "rebased".
  expect(await textOf('#git-delete-branch-name')).toBe('Choose a branch…mainwork')
  await page.select('#git-delete-branch-name', 'work')
  await page.waitForSelector('#git-confirm .primary:enabled')
  expect(await textOf('#git-confirm .dialog-message')).toContain('01234567 only here')
  await click('#git-confirm .primary')
  await expect.poll(() => textOf('#git-status-line')).toBe('deleted work')
  // The last argument is the tip that came with the list of lost commits.
  expect(await callsOf('git.deleteBranch')).toEqual([['git.deleteBranch', 'work', '/last', '0123456789']])
})

test('the refusal of a commit disappears when the rebase has ended', async () => {
  // Shows a branch, with or without an operation in progress, and waits for its label so that the
  // next step acts on the refreshed panel.
  const show = async (branch: string, operation?: 'rebase') => {
    await page.evaluate(
      (branch, operation) => {
        const lists = { files: [], staged: [], unstaged: [], conflicts: [], merging: false }
        answers['git.status'] = { isRepo: true, root: '/last', branch, ...lists, operation }
        answers['git.branch'] = { isRepo: true, current: branch, branches: [branch], inUse: [branch] }
        answers['git.commit'] = { isRepo: true, ok: false, error: 'rebase in progress' }
        push('git.onChanged')
      },
      branch,
      operation,
    )
    await expect.poll(() => textOf('#git-branch-label')).toBe(`⎇ ${branch}`)
  }
  await show('work', 'rebase')
  await writeMessage('x')
  await click('#git-commit-button')
  await expect.poll(() => textOf('#git-status-line')).toBe('rebase in progress')
  await show('main')
  await expect.poll(() => textOf('#git-status-line')).toBe('')
})

test('a sync asks first, and its failure is also announced where the panel is hidden', async () => {
  await expect.poll(() => textOf('#git-remote-state')).toBe('⇅ origin/main ↑1 ↓0')
  // The first round cancels and the second agrees, so a single sync is expected below.
  for (const button of ['#scaffold-cancel', '#scaffold-ok']) {
    await page.evaluate(() => dispatchEvent(new CustomEvent('xpp:git-sync')))
    await page.waitForSelector(button)
    await click(button)
  }
  // The heading and the details run together in the text. The simulated error output is a single
  // space, which is shown as "(no output)".
  await expect.poll(() => textOf('#git-remote-error')).toBe('sync pull failed (diverged)(no output)')
  expect(await callsOf('gitRemote.sync')).toHaveLength(1)
  expect(await textOf('.xpp-toast.error')).toMatch(
    /^sync pull failed \(diverged\): diverged — .* git -C "\/metadata" pull --rebase --autostash$/,
  )

  // Its advice would cover a newer error.
  expect(await textOf('#git-remote-progress')).toMatch(/^diverged/)
  await click('#git-commit-button')
  await expect.poll(() => textOf('#git-remote-progress')).toBe('')

  // A merge in the terminal makes the failure obsolete.
  await page.evaluate(() => push('gitRemote.onEvent', { type: 'fetched', root: '/metadata', ok: true }))
  await page.waitForSelector('#git-remote-error', { hidden: true })

  // So does a switch to another branch.
  await page.evaluate(
    (state) => {
      const failure = { ok: false, kind: 'error' as const, code: 1, stdout: '', stderr: 'no such ref' }
      answers['gitRemote.pull'] = { ...failure, op: 'pull', state }
    },
    { ...emptyState('/metadata'), isRepo: true, branch: 'old' },
  )
  await click('#git-remote-pull')
  await page.waitForSelector('#git-remote-error', { visible: true })
  // The failed pull came with a state on the branch "old", whereas `gitRemote.state` still answers
  // with "main".
  await page.evaluate(() => push('gitRemote.onEvent', { type: 'fetched', root: '/metadata', ok: true }))
  await page.waitForSelector('#git-remote-error', { hidden: true })
})

test('a push and the question of a sync belong to the repository in which they began', async () => {
  const show = async (root: string) => {
    await page.evaluate((root) => {
      window.remoteRoot = root
      push('git.onChanged')
    }, root)
    // The simulated remote address equals the root, so the line's title tells when the switch has
    // been drawn.
    await expect.poll(() => page.$eval('#git-remote-state', (line) => (line as HTMLElement).title)).toBe(root)
  }
  // A hidden error is left out, so a single empty string means neither progress nor an error, and
  // a second item is a visible error.
  const outcome = () =>
    page.$$eval('#git-remote-progress, #git-remote-error:not([hidden])', (all) =>
      all.map(({ textContent }) => textContent),
    )
  await page.evaluate(
    (state) => {
      const stateOf = (root: string) => ({ ...state, root, remoteUrl: root })
      answers['gitRemote.state'] = () => stateOf(remoteRoot)
      answers['gitRemote.push'] = (request) =>
        new Promise((resolve) => {
          // The result carries the repository named in the request, not the one on show when the
          // push ends.
          const failure = { ok: false, kind: 'error' as const, code: 1, stdout: '', stderr: 'no route' }
          const state = stateOf(request?.shown ?? '')
          window.finishPush = () => resolve({ ...failure, op: 'push', state })
        })
    },
    { ...emptyState(''), isRepo: true, branch: 'main', upstream: 'origin/main' },
  )
  await show('/a')
  await page.evaluate(() => dispatchEvent(new CustomEvent('xpp:git-sync')))
  await page.waitForSelector('#scaffold-ok')
  // The question was asked for "/a", so the switch has to close it.
  await show('/b')
  expect(await page.$('#scaffold-ok')).toBeNull()

  await show('/a')
  await click('#git-remote-push')
  await page.evaluate(() =>
    push('gitRemote.onEvent', {
      type: 'progress',
      root: '/a',
      op: 'push',
      text: 'Writing: 1%\rWriting: 2%\r',
    }),
  )
  // Git separates progress updates with carriage returns; of the two in this text, the later one
  // is shown.
  expect(await outcome()).toEqual(['Writing: 2%'])
  await show('/b')
  expect(await outcome()).toEqual([''])
  // The push ends while "/b" is on show: a toast names "/a", and the panel of "/b" stays as it
  // was.
  await page.evaluate(() => finishPush())
  await expect.poll(() => textOf('.xpp-toast.error')).toBe('/a: push failed (error): no route')
  expect(await outcome()).toEqual([''])
  await show('/a')
  // The failure was kept for "/a" and is there when the user returns.
  expect(await outcome()).toEqual(['', 'push failed (error)no route'])
  expect(await callsOf('gitRemote.push')).toEqual([['gitRemote.push', { shown: '/a', branch: 'main' }]])
})

test('a project folder without a repository gets one after a question about its files', async () => {
  const isVisible = (selector: string) =>
    page.$eval(selector, (element) => element.checkVisibility() && element.textContent !== '')
  await page.evaluate(() => {
    // A repository is on show, but it belongs to the linked packages and not to the project
    // folder, so the button to create one has to be offered as well.
    answers['git.repository'] = {
      root: '/src/Fleet',
      origin: 'packages',
      hasOthers: true,
      unversionedModel: 'Car',
    }
    answers['fsops.list'] = { ok: true, entries: [{ kind: 'file', name: 'A.rnrproj' }] }
    push('workspace.onChanged', { root: '/project', name: null })
  })
  await expect
    .poll(() => textOf('#git-repository'))
    .toBe(
      'Repository of the linked packages: /src/Fleet. Other packages are in another repository: File > Open Folder… shows it. The active model Car is in no repository.',
    )
  expect(await isVisible('#git-init-button')).toBe(true)

  // Now there is no repository at all, and the preview counts no elements, which leads to the
  // sentence about missing X++ code in the question.
  await page.evaluate(() => {
    const lists = { files: [], staged: [], unstaged: [], conflicts: [], merging: false }
    answers['git.repository'] = null
    answers['git.status'] = { isRepo: false, root: '', branch: null, ...lists }
    answers['git.initPreview'] = { files: ['A.rnrproj'], fileCount: 1, elementCount: 0 }
    answers['git.init'] = { ok: true }
    push('git.onChanged')
  })
  await expect.poll(() => textOf('#git-groups')).toBe('not a git repositoryInitialize Repository')
  for (const hidden of ['#git-remote-state', '#git-commit-button', '#git-log-details'])
    expect(await isVisible(hidden)).toBe(false)
  for (const button of ['button:not(.primary)', '.primary']) {
    await click('#git-init-button')
    await page.waitForSelector('#git-confirm')
    expect(await textOf('#git-confirm .dialog-message')).toContain('A.rnrproj\n\nThere is no X++ code')
    await click(`#git-confirm ${button}`)
    // Waits until the button can be used again; a click on it while it is disabled would be
    // ignored in the next round.
    await page.waitForSelector('#git-init-button:enabled')
  }
  // One request for two rounds, and it names the project folder.
  expect(await callsOf('git.init')).toEqual([['git.init', '/project']])
})

test('auto-fetch that cannot be switched stays as it is, with the reason', async () => {
  await page.evaluate(() => {
    answers['gitRemote.setAutoFetch'] = () => Promise.reject(new Error('the disk is full'))
  })
  await click('#git-remote-autofetch-box')
  await expect.poll(() => textOf('#git-remote-error-text')).toBe('the disk is full')
  // The details are unfolded, so the reason can be read without a further click.
  expect(await page.$('#git-remote-error[open]')).not.toBeNull()
  const isOn = () => page.$eval('#git-remote-autofetch-box', (box) => (box as HTMLInputElement).checked)
  // The click had ticked the box, and the refused request has to take that back.
  expect(await isOn()).toBe(false)
  // Another window has switched it.
  for (const autoFetch of [true, false]) {
    await page.evaluate((autoFetch) => push('gitRemote.onEvent', { type: 'prefs', autoFetch }), autoFetch)
    expect(await isOn()).toBe(autoFetch)
  }
})

test('a message that is being typed when a merge begins is typed to its end', async () => {
  // Changes just the merging flag of one repository, so the typed draft stays the one for
  // "/merged".
  const showMerging = (merging: boolean) =>
    page.evaluate((merging) => {
      const lists = { files: [], staged: [], unstaged: [], conflicts: [], merging }
      answers['git.status'] = { isRepo: true, root: '/merged', branch: 'main', ...lists }
      push('git.onChanged')
    }, merging)
  const message = () => page.$eval('textarea#git-commit-message', ({ value }) => value)
  await showMerging(false)
  await page.waitForSelector('#git-repository[title="/merged"]')
  await page.type('#git-commit-message', 'Fix')
  await showMerging(true)
  await page.waitForSelector('#git-merge-note:not([hidden])')
  // These keys go to whatever has the focus. They would be lost if the box had been disabled when
  // the merge began.
  await page.keyboard.type(' the rate')
  // Leaving the box is what allows it to be disabled.
  await page.keyboard.press('Tab')
  await page.waitForSelector('#git-commit-message:disabled')
  expect(await message()).toBe('Fix the rate')
})

test('a conflicted project opens, and lacks what one side has added only if the user agrees', async () => {
  await page.evaluate(() => {
    const conflicts = [{ path: 'P.rnrproj', status: 'conflict' as const }]
    const lists = { files: [], staged: [], unstaged: [], conflicts, merging: true }
    answers['git.status'] = { isRepo: true, root: '/last', branch: 'main', ...lists }
    answers['git.metadataPath'] = null
    // Refuses as long as the request has no list of dropped elements, and names "Car" as what
    // would be lost.
    answers['git.stage'] = (_paths, _root, dropped) =>
      dropped ? { isRepo: true, ok: true } : { isRepo: true, ok: false, error: 'lacks Car', lost: ['Car'] }
    push('git.onChanged')
  })
  await expect.poll(() => textOf('.git-file .row-path')).toBe('P.rnrproj')
  await click('.git-file')
  await expect.poll(() => page.title()).toBe('/last/P.rnrproj')
  // The change has neither `deletedBy` nor `isNotMerged`, so there is no question before the first
  // request; the dialog that opens comes from the refusal.
  await click('[title^="Mark resolved"]')
  await page.waitForSelector('#git-confirm')
  expect(await textOf('#git-confirm .dialog-message')).toContain('lacks Car')
  await click('#git-confirm .primary')
  // The agreement sends the request again, now with the list from the refusal as its last
  // argument.
  await expect
    .poll(async () => (await callsOf('git.stage')).at(-1))
    .toEqual(['git.stage', ['P.rnrproj'], '/last', ['Car']])
})

// A branch with an upstream is pushed, and Pull can help it. One without an upstream is published,
// and gets a terminal command that names the remote and the branch.
test.each([
  [{ upstream: 'origin/main', ahead: 0 }, 'Use Pull'],
  [{ upstream: null }, 'pull --rebase --autostash azure main'],
])('a rejected push advises what helps: %j', async (fields, advice) => {
  const state = { ...emptyState('/metadata'), isRepo: true, branch: 'main', ...fields }
  await page.evaluate((state) => {
    const failure = { ok: false, kind: 'rejected' as const, code: 1, stdout: '', stderr: 'fetch first' }
    answers['gitRemote.state'] = state
    answers['gitRemote.push'] = { ...failure, op: 'push', state }
    answers['gitRemote.publish'] = { ...failure, op: 'publish', remote: 'azure', state }
    // Makes the panel read the new state, on which the buttons depend.
    push('gitRemote.onEvent', { type: 'fetched', root: '/metadata', ok: true })
  }, state)
  if (fields.upstream) await click('#git-remote-push:enabled')
  else {
    // Publishing asks first, unlike a push.
    await click('#git-remote-publish:enabled')
    await click('#scaffold-ok')
  }
  await expect.poll(() => textOf('#git-remote-progress')).toContain(advice)
})

test('an unfinished commit message is there again after a restart', async () => {
  await writeMessage('for the last')
  // A second panel in the same page stands in for the restart. Its own text box starts empty, so
  // the message has to come from the stored draft of "/last".
  const panel = await page.evaluateHandle(
    () => createGitPanel(createGitRemotePanel(), async () => {}).element,
  )
  await expect.poll(() => panel.$eval('textarea', ({ value }) => value)).toBe('for the last')
})

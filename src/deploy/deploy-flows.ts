/*
 * Takes a deploy or a database sync from the user's command to the lines in the build drawer.
 * `runDeploy` and `runDatabaseSync` find the package and the target and open a dialog; the
 * operation itself starts in the callback of that dialog. Its promise goes to `reportResult`,
 * which prints the outcome and then adds the operation log. Both commands are therefore over, as
 * far as their callers can tell, before the operation has finished.
 */
import { UDE_DEPLOY_CHANNEL } from '@tarn-forge/common/deploy-log'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { localTime } from '@tarn-forge/common/local-time'
import type { ContextBridge } from '../../host/bridge/channels'
import type { DeployOptions } from '../../host/deploy/channels'
import type { StatusChannelEntry } from '../../host/status/channels'
import { bridge } from '../bridge'
import type { BuildDrawer } from '../build/build-drawer'
import { listBuildModelNames } from '../build/model-names'
import { h } from '../dom/h'
import { confirmOneBoxDeploy, confirmSync, confirmUdeDeploy } from './confirm-dialogs'
import { resolveDeployTarget, resolveTargetPackage } from './deploy-target'

const OPERATION_LOG_RECORDS = 200
const LOG_DOWNLOAD_UNAVAILABLE =
  "auto-download server logs on failure is enabled, but server-log retrieval is unavailable — use the correlation IDs above with the environment's Operation history."

export async function runDeploy(drawer: BuildDrawer, openFile: string): Promise<void> {
  // Taken before the first `await`. The operation uses this context even if another one is current
  // by the time the user confirms.
  const context = bridge.currentContext()
  const [model, target] = await Promise.all([resolveTargetPackage(openFile), resolveDeployTarget()])
  // Null means that the user cancelled, which needs no message. Undefined means that there is no
  // package, and the lines below tell why.
  if (model === null) return
  if (!model) {
    const hasPackages = (await listBuildModelNames()).length > 0
    const reason = hasPackages
      ? 'no package of your own; Model > Create Model… creates one'
      : 'no models indexed'
    return announce(drawer, `deploy: ${reason}`)
  }

  // Only the UDE dialog passes options, and `deploy` recognizes a UDE deploy by them. The `!` is
  // needed because the check of `model` above doesn't narrow its type inside a function
  // declaration.
  function start(options?: DeployOptions) {
    announce(drawer, `deploy pipeline started for ${model}...`)
    void reportResult(drawer, 'deploy', deploy(context, model!, options))
  }
  if (!target.profile) return confirmOneBoxDeploy(model, target, start)
  // The last deploy is only shown for information. If it can't be read, the dialog says "none
  // recorded." and the deploy can still go on.
  const history = await bridge.deploy.lastDeploy({ model }).catch(() => null)
  confirmUdeDeploy(model, target, history?.ok ? history.last : null, start)
}

export async function runDatabaseSync(drawer: BuildDrawer, openFile: string): Promise<void> {
  const context = bridge.currentContext()
  // The database can be synchronized without a package of one's own.
  const [model, target] = await Promise.all([
    resolveTargetPackage(openFile, { mayBeForeign: true }),
    resolveDeployTarget(),
  ])
  if (model === null) return
  if (!model) return announce(drawer, 'database sync: no models indexed')

  confirmSync(model, target, () => {
    announce(drawer, `starting database sync for ${model}...`)
    void reportResult(drawer, 'database sync', sync(context, model))
  })
}

/**
 * Shows the newest records below the output, in place of the earlier ones. Those stay if none can be read. A OneBox
 * environment has no records of its own.
 */
export async function appendUdeOperationLog(drawer: BuildDrawer): Promise<void> {
  const profile = await bridge.env.active().catch(() => null)
  if (profile?.kind !== 'ude') return
  const entries = await bridge.status
    .channelEntries(UDE_DEPLOY_CHANNEL, OPERATION_LOG_RECORDS)
    .catch(() => [])
  if (entries.length === 0) return
  const summary = `UDE operation log (${entries.length} records — severity, opId, server correlation IDs)`
  drawer.setFooter(
    h(
      'details',
      { className: 'ude-operation-log' },
      h('summary', { className: 'row' }, h('span', { className: 'chevron' }), summary),
      h('pre', {}, entries.map(formatEntry).join('\n')),
    ),
  )
}

/** Returns the lines that report the result. Only a UDE deploy has options. */
async function deploy(context: ContextBridge, model: string, options?: DeployOptions): Promise<string[]> {
  const reply = await (options ? context.deploy.run(model, options) : context.deploy.run(model))
  // A reply without `unavailable` names the stage that was reached: "done" is success, and any
  // other is printed together with its error.
  if ('unavailable' in reply) return [`deploy unavailable: ${reply.error}`, `fallback: ${reply.fallback}`]
  if (reply.stage === 'done') return [`deploy of ${model} finished.`]
  const line = `deploy ${reply.stage}: ${reply.error ?? ''}`
  // The setting is requested last, so the call is made only after a UDE deploy has failed.
  const expectsServerLogs = options && reply.stage === 'failed' && (await isLogDownloadEnabled())
  return expectsServerLogs ? [line, LOG_DOWNLOAD_UNAVAILABLE] : [line]
}

async function sync(context: ContextBridge, model: string): Promise<string[]> {
  const { stage, error } = await context.deploy.sync(model)
  return [stage === 'done' ? 'database sync done.' : `database sync ${stage}: ${error ?? ''}`]
}

/**
 * If the setting can't be read, it counts as disabled: the notice is left out, and the result is
 * still reported.
 */
async function isLogDownloadEnabled(): Promise<boolean> {
  const reply = await bridge.deploy.udeOptions().catch(() => null)
  return reply?.ok === true && reply.options.autoDownloadLogsOnFailure === true
}

async function reportResult(drawer: BuildDrawer, action: string, result: Promise<string[]>) {
  // A rejection becomes a line like any other result, so the drawer shows an outcome in either
  // case. The operation log is read afterwards, when the operation has ended, and after a failure
  // too.
  const lines = await result.catch((error: unknown) => [`${action} failed: ${messageOf(error)}`])
  for (const line of lines) drawer.appendBuildOutput(line)
  await appendUdeOperationLog(drawer)
}

function announce(drawer: BuildDrawer, line: string) {
  drawer.showBuildDrawer()
  drawer.appendBuildOutput(line)
}

/**
 * Absent ids leave no gap. With all parts present, a line ends like "[error] op:op1 corr:a,b
 * lost".
 */
function formatEntry({ ts, level, msg, opId, correlationIds }: StatusChannelEntry): string {
  const operation = opId ? ` op:${opId}` : ''
  const correlation = correlationIds?.length ? ` corr:${correlationIds.join(',')}` : ''
  return `${localTime(ts)} [${level}]${operation}${correlation} ${msg}`
}

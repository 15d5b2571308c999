import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import type { TurnRepositoryOptions } from '../turns/turn-repository';
import type { AgentTool, ToolAnswer, ToolCallContext } from './agent-tool';
import { convertAgentArgumentsForDesktopTool } from './desktop-tool-arguments';
import { convertDesktopToolResultForModel } from './desktop-tool-result';

export const PUBLISH_TOOL = 'publish_current_workspace';

const ASKED_EVERY_MS = 1_000;
/** How long to repeat the request if the cloud service doesn't respond, for example because it is restarting. */
const PATIENCE_MS = 60_000;
const LONGEST_OUTPUT = 6_000;
const LIVE = 'live';

const publishedRun = z.object({
  id: z.string(),
  status: z.string(),
  failure_stage: z.string().nullish(),
  error: z.string().nullish(),
  runner_output: z.string().nullish(),
  cloud_run_uri: z.string().nullish(),
  /** If the version is live but a part of it doesn't work, describes the problem. */
  stage_detail: z.string().nullish(),
  /** The names of the values that the user has to enter before publishing can continue. */
  input_names: z.array(z.string()).nullish(),
});
type PublishedRun = z.output<typeof publishedRun>;

const describeLostFiles = (names: readonly string[]) =>
  `The app’s previous version saved these files in its code folder: ${names.join(', ')}. The new version can’t use them. The panel “Publish” shows where to find them. Tell the user, and offer to make the app save its data in the folder from the environment variable DATA_DIR, which all versions share.`;

function describeFailure({
  status,
  failure_stage,
  error,
  runner_output,
}: PublishedRun): ToolAnswer {
  const reason = `Publishing failed (${failure_stage ?? 'unknown stage'}): ${error ?? 'no reason was given'}`;
  const logEnd = runner_output?.trim().slice(-LONGEST_OUTPUT);
  const text = logEnd ? `${reason}\n\nEnd of the publishing log:\n${logEnd}` : reason;
  return { text, summary: status, reason, failed: true };
}

/**
 * Returns the result of publishing, or what the user has to do before publishing can continue. Returns null while
 * publishing is still in progress.
 */
function describePublishingOutcome(run: PublishedRun): ToolAnswer | null {
  const { status, cloud_run_uri: address, stage_detail: missingParts, input_names } = run;
  if (status === 'live') {
    const addressText = address ? ` at ${address}` : '; a newer version has already replaced it';
    const details = missingParts ? ` ${missingParts}` : '';
    return { text: `The app is published${addressText}.${details}`, summary: LIVE };
  }
  if (status === 'cancelled') return { text: 'The user canceled publishing.', summary: status };
  if (status === 'failed') return describeFailure(run);
  if (!input_names?.length) return null;
  return {
    text: `Publishing waits for values that only the user has: ${input_names.join(', ')}. The panel “Publish” asks for them, and publishing then continues automatically. Tell the user, and don't wait for it.`,
    summary: 'waits for values',
  };
}

/**
 * Creates the tool with which an agent publishes an app. The given `tool` from the desktop application only starts
 * publishing. The created tool also waits until publishing has ended, and returns the outcome to the agent.
 */
export const createPublishTool = (
  tool: AgentTool,
  projectId: string,
  requests: Pick<CloudRequests, 'json'>,
  callDesktop: TurnRepositoryOptions['callDesktop'],
): AgentTool => {
  const query = `project_id=${encodeURIComponent(projectId)}`;
  const path = `/deployments?${query}`;

  /** Returns the names of the files that the published app has created in its own folder. */
  const listSaved = (signal: AbortSignal) =>
    requests.json({ path: `/deployments/saved-files?${query}`, signal }).then(
      ({ names }) => z.array(z.string()).catch([]).parse(names),
      () => [],
    );

  async function waitForEnd(
    runId: string,
    { signal, progress }: ToolCallContext,
  ): Promise<ToolAnswer> {
    const answerWithUnknownProgress = (text: string) => ({
      text: `Publishing has started, but its progress is unknown. ${text} The panel “Publish” will show the result.`,
      summary: 'publishing',
    });
    let lastAnswerAt = Date.now();
    for (;;) {
      try {
        const { runs } = await requests.json({ path, signal });
        const run = z
          .array(publishedRun)
          .parse(runs)
          .find(({ id }) => id === runId);
        if (!run)
          return answerWithUnknownProgress(
            'This deployment is no longer in the list of recent deployments.',
          );
        const outcome = describePublishingOutcome(run);
        if (outcome) return outcome;
        progress(run.status.replace(/^./, (letter) => letter.toUpperCase()));
        lastAnswerAt = Date.now();
      } catch (error) {
        if (!(error instanceof CloudRefusal || error instanceof CloudUnreachable)) throw error;
        if (Date.now() - lastAnswerAt > PATIENCE_MS)
          return answerWithUnknownProgress(error.message);
      }
      await sleep(ASKED_EVERY_MS, undefined, { signal });
    }
  }

  return {
    ...tool,
    view: (input) => ({ ...tool.view(input), showsFolder: true }),
    async run(_, context) {
      const args = convertAgentArgumentsForDesktopTool(tool.name, {}, context);
      const saved = await listSaved(context.signal);
      const result = await callDesktop(tool.name, args, context.callId, context.signal);
      const { outcome } = result ?? {};
      if (outcome?.$case !== 'publishCurrentWorkspace')
        return convertDesktopToolResultForModel(result);
      const { success, deploymentId, notice } = outcome.publishCurrentWorkspace;
      if (!success) return convertDesktopToolResultForModel(result);
      context.announce('publishing');
      const answer = await waitForEnd(deploymentId, context);
      const loss = answer.summary === LIVE && saved.length > 0 && describeLostFiles(saved);
      return { ...answer, text: [answer.text, loss, notice].filter(Boolean).join('\n\n') };
    },
  };
};

import { z } from 'zod';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { type AgentTool, defineTool, MAX_ANSWER_LENGTH } from './agent-tool';
import { ToolRefusal } from './contained-path';

const publishedRuns = z.array(
  z.object({ deployed: z.boolean().nullish(), runner_output: z.string().nullish() }),
);

/** Creates the tool that reads the published app's output. The user sees the same under “View logs”. */
export const createPublishedOutputTool = (
  projectId: string,
  requests: Pick<CloudRequests, 'json'>,
): AgentTool =>
  defineTool({
    name: 'read_published_output',
    onlyReads: true,
    worksInFolder: false,
    description:
      'Read the latest output of the published app, for example to find out why it crashes or returns errors.',
    input: z.object({}),
    view: () => ({
      verb: 'Read',
      target: 'the output of the published app',
      // Reading the output needs the same permission as reading pages on which the user is signed in, because the
      // output may contain information about the app's users.
      reach: 'look_signed_in',
    }),
    async run(_, { signal }) {
      const path = `/deployments?project_id=${encodeURIComponent(projectId)}`;
      try {
        const { runs } = await requests.json({ path, signal });
        const live = publishedRuns.parse(runs).find(({ deployed }) => deployed);
        if (!live) return { text: 'This project has no published app.' };
        const output = live.runner_output?.trim().slice(-MAX_ANSWER_LENGTH);
        return { text: output || 'The published app has not written any output.' };
      } catch (error) {
        if (!(error instanceof CloudRefusal || error instanceof CloudUnreachable)) throw error;
        throw new ToolRefusal(`Could not read the output of the published app: ${error.message}`);
      }
    },
  });

import { z } from 'zod';
import { MAX_SECRETS } from '../../../base/node/redaction';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { type AgentTool, defineTool } from './agent-tool';
import { ToolRefusal } from './contained-path';

const variableName = z
  .string()
  .regex(/^[A-Za-z_]\w*$/)
  .max(256);

/**
 * Creates the tool with which an agent names environment variables for the published app. The user enters their values.
 */
export const createDeploymentEnvironmentTool = (
  projectId: string,
  requests: Pick<CloudRequests, 'json'>,
): AgentTool =>
  defineTool({
    name: 'update_deployment_environment',
    worksInFolder: false,
    description:
      'Name environment variables that the published app can use, so that the user can fill them in. Only names: never ask for values, and never write them down. What the app can’t do without belongs into .env.example as "NAME=" instead; then publishing asks for it.',
    input: z.object({ names: z.array(variableName).min(1).max(MAX_SECRETS) }),
    view: ({ names }) => ({
      verb: 'Ask for',
      target: `values of the published app: ${names.join(', ')}`,
      reach: 'asks_itself',
    }),
    async run({ names }, { signal }) {
      try {
        const { is_published } = await requests.json({
          method: 'POST',
          path: '/deployments/environment/names',
          signal,
          body: { project_id: projectId, names },
        });
        return {
          text: is_published
            ? 'The user sees the names under “Environment” in the panel “Publish”, and fills them in there.'
            : 'The user can fill them in under “Environment” in the panel “Publish”, once the app is published.',
        };
      } catch (error) {
        if (!(error instanceof CloudRefusal || error instanceof CloudUnreachable)) throw error;
        throw new ToolRefusal(`The names were not taken: ${error.message}`);
      }
    },
  });

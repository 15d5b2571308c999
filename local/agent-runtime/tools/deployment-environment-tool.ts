/*
 * Creates a tool that sends names of environment variables to the cloud and tells the agent where
 * the user can enter the values. Only the project's ID and the names are sent, so no value passes
 * through this call. The answer depends on whether the app is already published, and a failed
 * request becomes a refusal that the agent can read.
 */
import { z } from 'zod';
import { MAX_SECRETS } from '../../../base/node/redaction';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { type AgentTool, defineTool } from './agent-tool';
import { ToolRefusal } from './contained-path';

/**
 * Accepts letters, digits and underscores, but no digit at the beginning: `API_KEY2` passes, while
 * `2KEY` and `API-KEY` don't.
 */
const variableName = z
  .string()
  .regex(/^[A-Za-z_]\w*$/)
  .max(256);

/**
 * Creates the tool with which an agent tells the user which environment variables the published app can use. The user
 * then enters their values.
 */
export const createDeploymentEnvironmentTool = (
  projectId: string,
  requests: Pick<CloudRequests, 'json'>,
): AgentTool =>
  defineTool({
    name: 'update_deployment_environment',
    worksInFolder: false,
    description:
      'Tell the user which optional environment variables the published app can use, so that they can enter values. Pass only names: never ask for values or write them down. Put required variables into .env.example as "NAME=" instead: Vostrel then asks the user for their values when publishing.',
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
            ? 'The user can now enter the values under “Environment” in the panel “Publish”.'
            : 'Once the app is published, the user can enter the values under “Environment” in the panel “Publish”.',
        };
      } catch (error) {
        // Only a refusing or unreachable cloud is reported to the model as a refusal. Any other
        // error is passed on unchanged, so that a programming mistake isn't presented as a problem
        // with saving.
        if (!(error instanceof CloudRefusal || error instanceof CloudUnreachable)) throw error;
        throw new ToolRefusal(
          `The names of the environment variables were not saved: ${error.message}`,
        );
      }
    },
  });

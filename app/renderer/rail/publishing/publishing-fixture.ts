/*
 * Builds a `Publishing` object for tests from a real `DeploymentStore` and a real `PublishFlow`
 * whose outside calls are mocks. The flow receives the same `inputs` object that is returned, so a
 * test can give a mock another answer or check its calls.
 */
import { vi } from 'vitest';
import type { PublishPlan } from '../../../features/project-source/contract/publishing';
import { DeploymentStore } from './deployment-store';
import { PublishFlow } from './publish-flow';
import type { Publishing } from './publishing-context';

/** Creates a publishing state for tests, in which no project has been opened yet. */
export function createPublishingState(changes: Partial<Publishing> = {}) {
  const inputs = {
    deployments: new DeploymentStore(async () => {}),
    look: vi.fn(async (): Promise<PublishPlan | null> => null),
    listSaved: vi.fn(async (): Promise<string[]> => []),
    confirm: vi.fn(async () => true),
    reveal: vi.fn(),
    refusalFor: vi.fn((): string | null => null),
    send: vi.fn(async (): Promise<string | null> => null),
  };
  // `changes` is spread last and replaces whole fields. A test that passes its own `flow`
  // therefore loses the link between that flow and `inputs`.
  const publishing: Publishing = {
    deployments: inputs.deployments,
    flow: new PublishFlow(inputs),
    allowance: { allowance: undefined, error: null },
    isOffered: false,
    mayBeOffered: false,
    canPublish: false,
    isOnGitHub: false,
    isOwner: true,
    focus: { projectId: null, tab: 'overview', count: 0 },
    help: {},
    ...changes,
  };
  return { publishing, inputs };
}

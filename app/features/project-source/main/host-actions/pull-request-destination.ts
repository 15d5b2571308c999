import { readVostrelGitCheckout } from '../custody/managed-checkout';
import { findPullRequestHost } from '../custody/pull-request-host';
import { getTextOrEmpty, type HostPayload } from './host-operation';

const CREATING_OPERATIONS = ['github.pr.create', 'git.action:create-pr'];
const OTHER_OPERATIONS = [
  'repository.pr.list',
  'repository.pr.details',
  'repository.pr.files',
  'github.pr.get',
  'github.pr.merge_state',
  'github.pr.merge',
  'git.action:merge-pr',
];

/** Throws if the checkout's pull requests are on another git host than the cloud service expects. */
export async function verifyPullRequestDestination(
  root: string,
  operationName: string,
  payload: HostPayload,
  backUp: () => Promise<void> = async () => {},
): Promise<void> {
  const expectedProvider = getTextOrEmpty(payload, 'sourceStorageProvider');
  const action = operationName === 'git.action' ? `:${getTextOrEmpty(payload, 'operation')}` : '';
  const operation = operationName + action;
  const isCreation = CREATING_OPERATIONS.includes(operation);
  const isAboutPullRequests = isCreation || OTHER_OPERATIONS.includes(operation);
  if (!expectedProvider || !isAboutPullRequests) return;

  const url = getTextOrEmpty(payload, 'managedRemoteUrl');
  const authorizedUrl = expectedProvider === 'vostrel' && url ? url : undefined;
  let connectedCheckout = await readVostrelGitCheckout(root, authorizedUrl);
  if (!connectedCheckout) {
    if (expectedProvider === 'github') return;
    if (expectedProvider === 'vostrel' && isCreation) {
      // The checkout needn't be connected to Vostrel Git yet, because creating a pull request connects it.
      const host = await findPullRequestHost(root);
      if (host === 'vostrel') return;
    }
    // A backup connects the project to Vostrel Git if it isn't connected yet.
    await backUp();
    connectedCheckout = await readVostrelGitCheckout(root, authorizedUrl);
  }
  if (!connectedCheckout || expectedProvider !== 'vostrel') {
    throw new Error('The PR checkout differs from the authorized source provider.');
  }
  if (!url) throw new Error('The managed PR checkout has no authorized Forge destination.');
}

import { readManagedCheckout } from '../custody/managed-checkout';
import { findPullRequestCustody } from '../custody/pull-request-custody';
import { type HostPayload, textOf } from './host-operation';

const CREATIONS = ['github.pr.create', 'git.action:create-pr'];
const OTHERS = [
  'repository.pr.list',
  'repository.pr.details',
  'repository.pr.files',
  'github.pr.get',
  'github.pr.merge_state',
  'github.pr.merge',
  'git.action:merge-pr',
];

/**
 * Fails unless the checkout's pull requests are where the cloud service says that they have to be. A project
 * that came back from a backup learns that with its next one, which `backUp` makes.
 */
export async function verifyPullRequestDestination(
  root: string,
  operationName: string,
  payload: HostPayload,
  backUp: () => Promise<void> = async () => {},
): Promise<void> {
  const provider = textOf(payload, 'sourceStorageProvider');
  const action = operationName === 'git.action' ? `:${textOf(payload, 'operation')}` : '';
  const isCreation = CREATIONS.includes(operationName + action);
  if (!provider || !(isCreation || OTHERS.includes(operationName + action))) return;

  const url = textOf(payload, 'managedRemoteUrl');
  const read = () => readManagedCheckout(root, (provider === 'vostrel' && url) || undefined);
  let managed = await read();
  if (!managed) {
    if (provider === 'github') return;
    // Its first one makes the checkout known there, by the service's own word.
    if (provider === 'vostrel' && isCreation && (await findPullRequestCustody(root)) === provider) {
      return;
    }
    await backUp();
    managed = await read();
  }
  if (!managed || provider !== 'vostrel') {
    throw new Error('The PR checkout differs from the authorized source provider.');
  }
  if (!url) throw new Error('The managed PR checkout has no authorized Forge destination.');
}

import { CloudError } from '../service-module';
import type { ConversationActors } from '../conversation-actor';
import type { Checkout } from '../projects/checkout-store';
import type { ProjectStore } from '../projects/project-store';
import type { ConversationRow } from './conversation-store';

/** Tells of a project's folder whether the computer that has it is there now. */
export const createCheckoutPresenceCheck =
  (projects: ProjectStore, actors: Pick<ConversationActors, 'runtimeSession'>) =>
  ({ account_id, device_id }: Checkout): boolean => {
    const runtimeId = projects.device(account_id, device_id)?.origin_runtime_id;
    return Boolean(runtimeId && actors.runtimeSession(account_id, runtimeId));
  };

/** Whose desktop does the work of a new chat, and in which folder: if possible, one that is there now. */
export function chooseHostForNewChat(
  projects: ProjectStore,
  isThere: (checkout: Checkout) => boolean,
  creatorId: string,
  projectId: string | null,
  checkoutBindingId: string | null,
): Pick<ConversationRow, 'host_id' | 'host_device_id' | 'execution_binding_id'> {
  if (checkoutBindingId) {
    const checkout = projects.checkout(checkoutBindingId);
    if (checkout?.account_id !== creatorId || checkout.project_id !== projectId) {
      throw new CloudError(404, 'checkout_not_found', 'This project folder is not registered.');
    }
    return {
      host_id: creatorId,
      host_device_id: checkout.device_id,
      execution_binding_id: checkout.id,
    };
  }
  const checkoutOf = (userId: string) => {
    const checkouts = projects.checkoutsOf(projectId ?? '', userId);
    return checkouts.find(isThere) ?? checkouts[0];
  };
  const here = { host_id: creatorId, host_device_id: null, execution_binding_id: null };
  if (!projectId) return here;
  const own = checkoutOf(creatorId);
  if (own) return { ...here, host_device_id: own.device_id, execution_binding_id: own.id };
  const owner = projects.owner(projectId)?.account_id;
  if (!owner || owner === creatorId) return here;
  const hosted = checkoutOf(owner);
  if (!hosted) {
    throw new CloudError(
      409,
      'host_files_unavailable',
      'The project’s files are not available on the host’s desktop.',
    );
  }
  // The owner's desktop first makes a working folder of its own for this chat.
  return { host_id: owner, host_device_id: hosted.device_id, execution_binding_id: null };
}

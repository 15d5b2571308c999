/*
 * Decides where a new chat runs. An explicitly requested checkout comes first, then the creator's
 * own checkout in the project, then one of the project owner's. Without a project, or if the
 * creator owns the project and has no checkout, the creator hosts the chat with no computer
 * assigned.
 */
import type { ConversationActors } from '../conversation-actor';
import type { Checkout } from '../projects/checkout-store';
import type { ProjectStore } from '../projects/project-store';
import { CloudError } from '../service-module';
import type { ConversationRow } from './conversation-store';

/** Returns a function that checks whether the computer with a given checkout is connected. */
export const createCheckoutPresenceCheck =
  (projects: ProjectStore, actors: Pick<ConversationActors, 'runtimeSession'>) =>
  ({ account_id, device_id }: Checkout): boolean => {
    // An unknown device, or one without a runtime ID, counts as not connected.
    const runtimeId = projects.device(account_id, device_id)?.origin_runtime_id;
    return Boolean(runtimeId && actors.runtimeSession(account_id, runtimeId));
  };

type ChatHost = Pick<ConversationRow, 'host_id' | 'host_device_id' | 'execution_binding_id'>;

const getHostOfCheckout = ({ account_id, device_id, id }: Checkout): ChatHost => ({
  host_id: account_id,
  host_device_id: device_id,
  execution_binding_id: id,
});

/** Chooses the user, the computer and the checkout for a new chat. Prefers computers that are connected. */
export function chooseHostForNewChat(
  projects: ProjectStore,
  isConnected: (checkout: Checkout) => boolean,
  creatorId: string,
  projectId: string | null,
  checkoutBindingId: string | null,
): ChatHost {
  if (checkoutBindingId) {
    const checkout = projects.checkout(checkoutBindingId);
    // An unknown ID leaves `account_id` undefined, which never equals the creator's ID. Unknown
    // checkouts, other people's and those of another project thus all give the same 404.
    if (checkout?.account_id !== creatorId || checkout.project_id !== projectId) {
      throw new CloudError(404, 'checkout_not_found', 'This project folder was not found.');
    }
    // An explicit choice is kept even if that computer is offline.
    return getHostOfCheckout(checkout);
  }

  const creatorWithoutCheckout: ChatHost = {
    host_id: creatorId,
    host_device_id: null,
    execution_binding_id: null,
  };
  if (!projectId) return creatorWithoutCheckout;

  const findCheckout = (userId: string) => {
    const checkouts = projects.checkoutsOf(projectId, userId);
    // With A offline and B connected, B is chosen; with both offline, the first one, A; with no
    // checkouts, undefined.
    return checkouts.find(isConnected) ?? checkouts[0];
  };
  const ownCheckout = findCheckout(creatorId);
  if (ownCheckout) return getHostOfCheckout(ownCheckout);

  const ownerId = projects.owner(projectId)?.account_id;
  // If the creator is the owner, the search above has already covered their checkouts.
  if (!ownerId || ownerId === creatorId) return creatorWithoutCheckout;
  const ownerCheckout = findCheckout(ownerId);
  if (!ownerCheckout) {
    throw new CloudError(
      409,
      'host_files_unavailable',
      'The project folder is not available on the host’s computer.',
    );
  }
  // The chat has no checkout yet: the owner's computer will create a worktree for it.
  return { ...getHostOfCheckout(ownerCheckout), execution_binding_id: null };
}

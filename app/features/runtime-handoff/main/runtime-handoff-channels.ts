/*
 * Connects the window's handoff channels to the code that moves chats, and tells the application
 * whether a move is running. The sets created during setup are shared between the handlers and
 * `hasUnsafeOperations`: the move functions receive them to keep track of running moves, and their
 * sizes give the busy state. The readiness channel turns the cloud's answer, or an error, into a
 * result that says whether trying again makes sense.
 */
import { CleanUps } from '../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../base/common/message-of';
import { INCOMPATIBLE_CLOUD, supportsStrictActorPlacement } from '../../../shared/runtime-handoff';
import type { ChannelRegistry } from '../../../shell';
import { type HandoffReadinessAnswer, RUNTIME_HANDOFF_IPC } from '../contract/runtime-handoff';
import { fetchRuntimeHandoffReadiness } from './call-handoff-service';
import type { RuntimeHandoffIpcOptions } from './handoff-options';
import { type CheckoutsBeingHandedOver, moveChatToCloud } from './move-to-cloud';
import { returnChatToComputer } from './return-to-computer';
import { UnfinishedHandoffs } from './unfinished-handoffs';

/** Returns whether the cloud service is ready for handoffs, or an error message for the user. */
async function readReadiness({
  apiBaseUrl,
  getAccessToken,
}: RuntimeHandoffIpcOptions): Promise<HandoffReadinessAnswer> {
  const refuse = (error: string, retryable: boolean) => ({
    success: false as const,
    error,
    retryable,
  });
  const accessToken = await getAccessToken();
  if (!accessToken) {
    return refuse('Vostrel is restoring your session and will retry automatically.', true);
  }
  const { status, readiness } = await fetchRuntimeHandoffReadiness(apiBaseUrl, accessToken);
  // Only an expired or refused session needs the user. Any other answer without readiness data,
  // such as status 500, is treated as temporary below.
  if (!readiness && (status === 401 || status === 403)) {
    const error = 'Your Vostrel session has expired. Sign in again to continue.';
    return { ...refuse(error, false), requiresUserAuth: true };
  }
  if (!readiness) {
    return refuse('Cloud connection is recovering. Vostrel will retry automatically.', true);
  }
  // Comes before `ready` is considered: a cloud service with an unsupported protocol is refused
  // without a retry, even if it says that it is ready.
  if (!supportsStrictActorPlacement(readiness)) return refuse(INCOMPATIBLE_CLOUD, false);
  // Success means that the service answered and is compatible. It may still have `ready: false`,
  // and then `retryable` is true.
  return { success: true, readiness, retryable: !readiness.ready };
}

export interface RuntimeHandoff {
  /** Returns whether a handoff is in progress that quitting the application would interrupt. */
  hasUnsafeOperations(): boolean;
  close(): void;
}

/**
 * Handles the window's requests to hand chats over to the cloud and back. Each chat can have only one handoff at a
 * time.
 */
export function setupRuntimeHandoffIpc(
  channels: ChannelRegistry,
  options: RuntimeHandoffIpcOptions,
): RuntimeHandoff {
  const busyCheckouts: CheckoutsBeingHandedOver = new Set();
  const returningChats = new Set<string>();
  const unfinishedHandoffs = new UnfinishedHandoffs(options);
  // Isn't awaited, so the channels below are registered without waiting for this clean-up.
  void unfinishedHandoffs.cancelInterruptedHandoffs();
  const cleanUps = new CleanUps();
  // Collects what `close` has to undo. The readiness handler turns a thrown error into a retryable
  // answer, so the window gets a result instead of a rejection.
  cleanUps.add(
    () => unfinishedHandoffs.close(),
    channels.handle(RUNTIME_HANDOFF_IPC.start, (_sender, request) =>
      moveChatToCloud(options, request, busyCheckouts, unfinishedHandoffs),
    ),
    channels.handle(RUNTIME_HANDOFF_IPC.readiness, () =>
      readReadiness(options).catch((error) => ({
        success: false as const,
        error: getErrorMessage(error),
        retryable: true,
      })),
    ),
    channels.handle(RUNTIME_HANDOFF_IPC.resumeLocal, (_sender, request) =>
      returnChatToComputer(options, request, returningChats),
    ),
  );
  return {
    // Counts both directions, so one chat on its way to the cloud or back is enough.
    hasUnsafeOperations: () => busyCheckouts.size + returningChats.size > 0,
    close: cleanUps.run,
  };
}

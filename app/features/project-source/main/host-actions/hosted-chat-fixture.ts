/*
 * Runs host operations through the real router against a checkout whose Git server is a local test
 * service. The project setup starts the service, signs in an owner, connects the checkout and
 * pushes a first commit; `begin` then starts a chat on it, and `run` sends operations as the host.
 * One mutable chat object links these parts: operations replace its stored record, and its flag
 * decides whether pull request calls get an access token. Call `close` at the end, since it
 * removes the project and stops the service.
 */
import {
  HostActionActorRole,
  HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { createHostedTestProject } from '../../../../../local/cloud/git-host/git-host-fixture';
import { startTestService } from '../../../../../local/cloud/test-service';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../contract/git-context';
import { connectCheckoutToVostrelGit } from '../custody/managed-checkout-fixture';
import { createVostrelGitPullRequestService } from '../pull-requests/managed-pull-requests';
import { createPullRequestService } from '../pull-requests/pull-requests';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { HostOperationRouter } from './host-operation-router';
import { createHostOperationServices } from './host-services-fixture';

/**
 * The type is asserted, not checked: after a failed operation only `error` is set and `git` is
 * missing, so look at `error` first.
 */
export interface HostAnswer extends Record<string, unknown> {
  error?: string;
  git: ConversationGitMetadata;
}

interface Chat {
  stored: ConversationRecord;
}

/**
 * Starts a new chat. The returned function `run` simulates requests of the cloud service for this chat, such as a
 * request to create a pull request.
 */
export function startChatWithSimulatedCloud(
  projectFolder: string,
  chat: Chat,
  pullRequests: PullRequestService,
) {
  // Replaces the record of an earlier chat, so metadata stored by that chat is gone.
  chat.stored = { id: 'c', host_runtime: { workspace_path: projectFolder }, metadata: {} };
  const services = createHostOperationServices({
    allowedFolders: new Set([projectFolder]),
    // Reads the property at each call instead of capturing the record, because `write` replaces
    // the whole object.
    read: () => chat.stored,
    write: (next) => {
      chat.stored = next;
    },
    pullRequests,
  });
  const router = new HostOperationRouter(services);
  const run = async (operationName: string, payload = {}): Promise<HostAnswer> => {
    const request = HostActionRequest.fromPartial({
      actionId: 'a',
      conversationId: 'c',
      operationName,
      actorUserId: 'host',
      actorRole: HostActionActorRole.HOST,
    });
    // The payload is added after `fromPartial`, so the router gets the caller's object as it is,
    // without conversion by the generated message code.
    const { outcome } = await router.execute({ ...request, payload });
    const isDone = outcome?.$case === 'result';
    // An operation that the router reports as failed resolves to an answer with `error` instead of
    // rejecting, so callers can inspect the message.
    return (isDone ? outcome.result : { error: outcome?.error.message }) as HostAnswer;
  };
  return { services, run };
}

/** Creates a project with one chat, and a real Vostrel Git server that stores the project. */
export async function createProjectOnVostrelGit() {
  const service = await startTestService();
  const owner = await service.signIn('host');
  const project = await createHostedTestProject(owner, 'shop');
  const connection = await connectCheckoutToVostrelGit(project);
  await project.commit('a.txt', 'first');
  await project.git('push', '--quiet', 'origin', 'main');

  const chat = {
    stored: {} as ConversationRecord,
    /** Whether requests about pull requests fail, as if the git host were unavailable. */
    isHostAway: false,
  };
  const vostrel = createVostrelGitPullRequestService({
    apiBaseUrl: service.address,
    // The flag is read at each token request, so setting it in the middle of a chat affects later
    // calls without building the service again.
    getAccessToken: async () => (chat.isHostAway ? null : owner.token),
    connect: async () => {
      throw new Error('The checkout is ready.');
    },
    writing: {
      getAllowedProjectRoots: () => [],
      generateCommitDraft: async () => ({ message: 'Drafted' }),
      generatePullRequestDraft: async () => ({ title: 'A change', body: 'For the shop.' }),
    },
  });
  // The same local service stands behind both providers, so requests meant for GitHub go to it
  // too.
  const pullRequests = createPullRequestService({ vostrel, github: vostrel });
  // May be called repeatedly: each call builds new services and a new router and makes the host
  // available again, but the project, its commits and the pull request service carry over.
  const begin = () => {
    chat.isHostAway = false;
    return startChatWithSimulatedCloud(project.work, chat, pullRequests);
  };
  const close = async () => {
    await project.remove();
    await service.close();
  };
  return { owner, project, place: connection, chat, pullRequests, begin, close };
}

export type ProjectOnVostrelGit = Awaited<ReturnType<typeof createProjectOnVostrelGit>>;

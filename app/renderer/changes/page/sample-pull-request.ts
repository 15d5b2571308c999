/*
 * Holds fixed answers for one pull request and installs them behind window.fetch. Calls to the
 * execute endpoint are answered by operation name from a table, and the request's comments and
 * commits come from a second endpoint. The sample conversation carries the same number and URL as
 * the table, so the page can connect the two. The session is signed in before fetch is replaced,
 * both in one synchronous call that belongs before the first render.
 */
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { authSession } from '../../services/session/auth-session';

/** A simulated cloud service for the sample page, with one pull request that changes a thousand files. */

const PROJECT = 'proj_0123456789ab';
const URL_OF_REQUEST = `https://git.example/01/${PROJECT}/pulls/231`;
/**
 * Repeats 8 hex digits five times, which gives the 40 characters of a full SHA-1 commit id. The
 * pull request's head and its only commit share it.
 */
const HEAD = 'a1b2c3d4'.repeat(5);
const MINUTE_MS = 60_000;
/**
 * Times are relative to the moment the module loads, so the sample always looks recent. ago(5)
 * lies 300,000 ms in the past.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE_MS).toISOString();

export const conversationWithRequest: Conversation = {
  id: 'chat',
  title: 'Keep unsent drafts',
  project_id: PROJECT,
  status: 'active',
  metadata: {
    pull_request: { number: 231, url: URL_OF_REQUEST, state: 'OPEN', updated_at: ago(5) },
  },
};

/**
 * The counts must fit the patch, which removes one line and adds two, so its 3 old lines become 4.
 * Over 1000 files, this gives the 2000 additions and 1000 deletions in the details below.
 */
const files = Array.from({ length: 1000 }, (_, index) => ({
  path: `src/part-${String(index).padStart(4, '0')}.ts`,
  status: 'modified',
  additions: 2,
  deletions: 1,
  patch: [
    '@@ -1,3 +1,4 @@',
    ` import { part } from './part${index}';`,
    `-export const value = ${index};`,
    `+export const value = part(${index});`,
    '+export const isNew = true;',
    ' // The end.',
  ].join('\n'),
}));

const comments = [
  { id: 1, author: 'Collaborator', createdAt: ago(12), body: 'What happens with a full disk?' },
  {
    id: 2,
    author: 'Host',
    createdAt: ago(5),
    body: 'Nothing leaves the queue before it is written.',
  },
].map((comment) => ({
  ...comment,
  authorEmail: null,
  avatarUrl: null,
  updatedAt: comment.createdAt,
}));

/**
 * The keys are the values of operation_name in the request body.
 */
const RESULTS: Record<string, object> = {
  'repository.pr.list': {
    pullRequests: [
      {
        number: 231,
        url: URL_OF_REQUEST,
        title: 'Keep unsent drafts after a quit',
        state: 'open',
        updatedAt: ago(5),
        author: 'Host',
      },
    ],
    failedNumbers: [],
  },
  'repository.pr.details': {
    pullRequest: {
      title: 'Keep unsent drafts after a quit',
      state: 'open',
      author: 'Host',
      body: 'Drafts that wait for a connection are written with every change.',
      additions: 2000,
      deletions: 1000,
      fileCount: files.length,
      mergeable: true,
      baseBranch: 'main',
      headBranch: 'keep-unsent-drafts',
      headSha: HEAD,
    },
  },
  'repository.pr.files': { files },
};

const activity = {
  comments,
  commentsHasMore: false,
  commitsHasMore: false,
  commits: [
    {
      sha: HEAD,
      author: 'Host',
      authorEmail: null,
      avatarUrl: null,
      createdAt: ago(18),
      message: 'Write waiting drafts with every change\n\nThe queue gets a store of its own.',
    },
  ],
};

/** Signs in a sample user, and answers all requests of the page without a network. */
export function simulateCloudService(): void {
  // The session expires 24 * 60 minutes after this call, which is one day.
  authSession.applyDesktopSessionSnapshot({
    status: 'authenticated',
    refreshStatus: 'ok',
    generation: 1,
    accessToken: 'token',
    user: { id: 'host' },
    expiresAt: Date.now() + 24 * 60 * MINUTE_MS,
    reauthenticationReason: null,
    retryAt: null,
    isKeyStoreAway: false,
  });
  // Looks only at the end of the URL, so the host and the path before it don't matter.
  window.fetch = async (input, { body } = {}) => {
    const path = String(input);
    if (path.endsWith('/execute')) {
      // An operation that isn't in the table spreads undefined, which adds nothing, so its answer
      // is just a success without data.
      const result = { success: true, ...RESULTS[JSON.parse(String(body)).operation_name] };
      return Response.json({ response: { result } });
    }
    if (path.endsWith('/forge/pull-requests')) return Response.json(activity);
    return Response.json({}, { status: 404 });
  };
}

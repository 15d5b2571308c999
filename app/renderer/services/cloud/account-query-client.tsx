import {
  type Query,
  QueryClient,
  QueryClientProvider,
  type QueryObserverResult,
} from '@tanstack/react-query';
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { isDesktopApplication } from '../platform/main-process';
import { isNonRetryableApiError } from '../session/api-error';
import { useOnAuthRecovered } from '../session/on-auth-recovered';

const RETRY_INTERVAL_MS = 5000;

/**
 * Returns the delay before a failed query is repeated, in milliseconds. Queries that define their own `refetchInterval`
 * must call this function too, because they override the default.
 */
export const getRetryInterval = ({ state }: Pick<Query, 'state'>) =>
  state.status === 'error' && !isNonRetryableApiError(state.error) && RETRY_INTERVAL_MS;

/**
 * Returns whether the last request of a query failed. Stays true while the request is repeated, so that the error
 * message doesn't disappear for a moment.
 */
export const isFailing = ({
  isError,
  isPending,
  isFetchedAfterMount,
}: Pick<QueryObserverResult, 'isError' | 'isPending' | 'isFetchedAfterMount'>): boolean =>
  isError || (isPending && isFetchedAfterMount);

/**
 * Queries whose results stay in memory even if no component uses them. They include prompts that are still being sent,
 * which would otherwise be lost.
 */
export const PERMANENT_QUERIES = {
  conversationBootstrap: 'conversation-bootstrap',
  pendingSubmissions: 'conversation-pending-submissions',
} as const;

/** An account's unfinished input, such as a form. `retire` is called when the window no longer uses the account. */
export interface PromptDrafts {
  retire(): void;
}

type PromptDraftsConstructor<Draft = PromptDrafts> = new (accountId: string | null) => Draft;

interface DraftRegistry {
  accountId: string | null;
  held: Map<PromptDraftsConstructor, PromptDrafts>;
}

const DraftsContext = createContext<DraftRegistry | null>(null);

/** Returns the account's instance of `DraftClass`, and creates it on the first call. */
export function usePromptDrafts<Drafts extends PromptDrafts>(
  DraftsClass: PromptDraftsConstructor<Drafts>,
): Drafts {
  const drafts = useContext(DraftsContext);
  if (!drafts) throw new Error('usePromptDrafts must be used within an AccountQueryClientProvider');
  const draft = drafts.held.get(DraftsClass) ?? new DraftsClass(drafts.accountId);
  drafts.held.set(DraftsClass, draft);
  return draft as Drafts;
}

/** Creates the query client that loads and caches the data of one account. */
export function createAccountQueryClient(accountId: string | null): QueryClient {
  const client = new QueryClient({
    defaultOptions: {
      queries: {
        retry: false,
        refetchInterval: getRetryInterval,
        // In the desktop application, requests also run while the computer is offline, because the offline cache can
        // answer them.
        networkMode: isDesktopApplication() ? 'always' : 'online',
        meta: { accountId },
      },
    },
  });
  for (const family of Object.values(PERMANENT_QUERIES)) {
    // Disables structural sharing, because comparing whole chats would take too long. The code that updates these
    // queries reuses unchanged objects itself.
    client.setQueryDefaults([family], { gcTime: Infinity, structuralSharing: false });
  }
  return client;
}

interface AccountScope {
  client: QueryClient;
  drafts: DraftRegistry;
  effectRuns: number;
}

/** Provides the query client and the drafts of one account, and clears them when it is unmounted. */
function QueriesOfAccount({
  accountId,
  children,
}: {
  accountId: string | null;
  children: ReactNode;
}) {
  const [scope] = useState<AccountScope>(() => ({
    client: createAccountQueryClient(accountId),
    drafts: { accountId, held: new Map() },
    effectRuns: 0,
  }));
  const { client, drafts } = scope;

  useEffect(() => {
    scope.effectRuns += 1;
    const currentRun = scope.effectRuns;
    return () => {
      client.clear();
      queueMicrotask(() => {
        // In Strict Mode, React runs the effect again immediately after its cleanup. In this case, the drafts must not
        // be cleared.
        if (scope.effectRuns !== currentRun) return;
        for (const draft of drafts.held.values()) draft.retire();
        drafts.held.clear();
      });
    };
  }, [scope, client, drafts]);
  useOnAuthRecovered(() => void client.invalidateQueries());

  return (
    <QueryClientProvider client={client}>
      <DraftsContext value={drafts}>{children}</DraftsContext>
    </QueryClientProvider>
  );
}

/**
 * Provides a query client and drafts for one account. Another account gets new ones, so that it never sees data of the
 * previous account.
 */
export function AccountQueryClientProvider({
  accountId,
  children,
}: {
  accountId: string | null;
  children: ReactNode;
}) {
  return (
    <QueriesOfAccount key={accountId ?? 'signed-out'} accountId={accountId}>
      {children}
    </QueriesOfAccount>
  );
}

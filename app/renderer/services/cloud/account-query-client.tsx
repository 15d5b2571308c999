import {
  type Query,
  QueryClient,
  QueryClientProvider,
  type QueryObserverResult,
} from '@tanstack/react-query';
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { isInApplication } from '../platform/main-process';
import { isRefusal } from '../session/api-error';
import { useOnAuthRecovered } from '../session/on-auth-recovered';

const AGAIN_MS = 5000;

/** When to ask again for what nobody answered; a query with a pace of its own decides that itself. */
export const againIfUnanswered = ({ state }: Pick<Query, 'state'>) =>
  state.status === 'error' && !isRefusal(state.error) && AGAIN_MS;

/** Also while it is asked for again, so that what the screen says of it stays. */
export const isFailing = ({
  isError,
  isPending,
  isFetchedAfterMount,
}: Pick<QueryObserverResult, 'isError' | 'isPending' | 'isFetchedAfterMount'>): boolean =>
  isError || (isPending && isFetchedAfterMount);

/** What is kept of conversations that no chat shows; without it a sent prompt could be lost. */
export const KEPT_QUERIES = {
  conversationBootstrap: 'conversation-bootstrap',
  pendingSubmissions: 'conversation-pending-submissions',
} as const;

/** What a user has begun to write; it ends with the account that it belongs to. */
export interface AccountDraft {
  retire(): void;
}

type DraftKind<Draft = AccountDraft> = new (accountId: string | null) => Draft;

interface DraftRegistry {
  accountId: string | null;
  held: Map<DraftKind, AccountDraft>;
}

const DraftsContext = createContext<DraftRegistry | null>(null);

/** The account's one draft of that kind. */
export function useAccountDraft<Draft extends AccountDraft>(Kind: DraftKind<Draft>): Draft {
  const drafts = useContext(DraftsContext);
  if (!drafts) throw new Error('useAccountDraft must be used within an AccountQueryClientProvider');
  const draft = drafts.held.get(Kind) ?? new Kind(drafts.accountId);
  drafts.held.set(Kind, draft);
  return draft as Draft;
}

export function createAccountQueryClient(accountId: string | null): QueryClient {
  const client = new QueryClient({
    defaultOptions: {
      queries: {
        retry: false,
        refetchInterval: againIfUnanswered,
        // The application has saved copies to answer with when there is no network.
        networkMode: isInApplication() ? 'always' : 'online',
        meta: { accountId },
      },
    },
  });
  for (const family of Object.values(KEPT_QUERIES)) {
    // Their writers keep what is unchanged: comparing whole conversations would take too long.
    client.setQueryDefaults([family], { gcTime: Infinity, structuralSharing: false });
  }
  return client;
}

interface AccountScope {
  client: QueryClient;
  drafts: DraftRegistry;
  /** How often the scope has begun to be used. */
  uses: number;
}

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
    uses: 0,
  }));
  const { client, drafts } = scope;

  useEffect(() => {
    const use = ++scope.uses;
    return () => {
      client.clear();
      queueMicrotask(() => {
        // React may end an effect only to begin it again.
        if (scope.uses !== use) return;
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

/** Nothing that was read or written for one account is ever shown to the next one. */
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

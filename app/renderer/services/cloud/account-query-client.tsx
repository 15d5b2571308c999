import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { type ReactNode, useEffect, useState } from 'react';
import { useOnAuthRecovered } from '../session/on-auth-recovered';

function createAccountQueryClient(): QueryClient {
  return new QueryClient({
    defaultOptions: {
      queries: {
        retry: false,
        // The application has saved copies to answer with when there is no network.
        networkMode: window.DesktopBridge ? 'always' : 'online',
      },
    },
  });
}

function QueriesOfAccount({ children }: { children: ReactNode }) {
  const [client] = useState(createAccountQueryClient);
  useEffect(() => () => client.clear(), [client]);
  useOnAuthRecovered(() => void client.invalidateQueries());
  return <QueryClientProvider client={client}>{children}</QueryClientProvider>;
}

/** Nothing that was read for one account is ever shown to the next one. */
export function AccountQueryClientProvider({
  accountId,
  children,
}: {
  accountId: string | null;
  children: ReactNode;
}) {
  return <QueriesOfAccount key={accountId ?? 'signed-out'}>{children}</QueriesOfAccount>;
}

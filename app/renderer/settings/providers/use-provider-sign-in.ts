import { useState, useSyncExternalStore } from 'react';
import { useLatest } from '../../kit/use-latest';
import {
  createProviderSignIn,
  type ProviderSignInOptions,
  type SignInRequests,
  type SignInStatus,
} from './provider-sign-in';

export function useProviderSignIn<Status extends SignInStatus>(
  requests: SignInRequests<Status>,
  options: ProviderSignInOptions,
  onChanged: () => Promise<unknown>,
) {
  const latestOnChanged = useLatest(onChanged);
  const [signIn] = useState(() =>
    createProviderSignIn(requests, options, () => latestOnChanged()()),
  );
  return { signIn, state: useSyncExternalStore(signIn.subscribe, signIn.getSnapshot) };
}

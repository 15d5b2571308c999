/*
 * Ties a sign-in store to a component, which renders again when the store's snapshot changes.
 */
import { useState, useSyncExternalStore } from 'react';
import { useLatestCallback } from '../../kit/use-latest-callback';
import {
  createProviderSignInStore,
  type ProviderSignInOptions,
  type SignInRequests,
  type SignInStatus,
} from './provider-sign-in';

export function useProviderSignIn<Status extends SignInStatus>(
  requests: SignInRequests<Status>,
  options: ProviderSignInOptions,
  onChanged: () => Promise<unknown>,
) {
  const reportChange = useLatestCallback(onChanged);
  // Created on the first render and then kept, so later `requests` and `options` have no effect.
  const [signIn] = useState(() => createProviderSignInStore(requests, options, reportChange));
  return { signIn, state: useSyncExternalStore(signIn.subscribe, signIn.getSnapshot) };
}

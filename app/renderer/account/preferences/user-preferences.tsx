import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import { AppLoader } from '../../kit';
import { isDesktopApplication } from '../../services/platform/main-process';
import { useAuth } from '../../services/session/auth-provider';
import { useOnAuthRecovered } from '../../services/session/on-auth-recovered';
import type { UserPreferencesState } from '../../services/session/user-preferences';
import { createPreferencesStore } from './preferences-store';

export const UserPreferencesContext = createContext<UserPreferencesState | null>(null);

/** Returns the preferences of the signed-in account, or null outside of the component that provides them. */
export const useOptionalUserPreferences = (): UserPreferencesState | null =>
  useContext(UserPreferencesContext);

export function useUserPreferences(): UserPreferencesState {
  const state = useOptionalUserPreferences();
  if (!state) throw new Error('useUserPreferences must be used inside UserPreferencesProvider');
  return state;
}

function UserPreferencesProvider({ children }: { children: ReactNode }) {
  const isSignedIn = useAuth().status === 'authenticated';
  const [store] = useState(createPreferencesStore);
  const stored = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { refreshPreferences, savePreferences, begin } = store;

  useEffect(() => {
    if (isSignedIn) return begin();
  }, [isSignedIn, begin]);
  useOnAuthRecovered(() => {
    if (isSignedIn) refreshPreferences({ background: true }).catch(() => {});
  });

  const state = useMemo(
    () => ({ ...stored, refreshPreferences, savePreferences }),
    [stored, refreshPreferences, savePreferences],
  );
  const isWaiting = isSignedIn && !stored.hasResolved && !isDesktopApplication();
  return (
    <UserPreferencesContext value={state}>
      {isWaiting ? <AppLoader /> : children}
    </UserPreferencesContext>
  );
}

/** Provides the preferences to its children. The React key resets all state when another account signs in. */
export function UserPreferencesScope({ children }: { children: ReactNode }) {
  const { user, status } = useAuth();
  return <UserPreferencesProvider key={user?.id ?? status}>{children}</UserPreferencesProvider>;
}

import { useUserPreferences } from '../account/preferences/user-preferences';
import { useLatest } from '../kit/use-latest';
import type { NewChatDefaults } from '../projects/setup-chat';

/** Returns a function that provides the account's default settings for chats that aren't created in the composer. */
export function useGetDefaultChatSettings(): () => NewChatDefaults {
  const latest = useLatest(useUserPreferences().preferences);
  return () => ({
    model_selection: latest().default_model_selection,
    default_coding_executor: latest().default_coding_agent,
  });
}

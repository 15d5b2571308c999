/*
 * Connects the model of a chat to the general `useChatSetting` hook. The value shown is resolved
 * against the available providers from the conversation's own model or, if it has none, from the
 * user's preferred default. Saving first updates the conversation in the cloud, then copies the
 * model from the response into the page's state and into the default.
 */
import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { useUserPreferences } from '../../account/preferences/user-preferences';
import { cloudApi } from '../../services/cloud/cloud-api';
import {
  isSameModelAndEffort,
  isSimulatedAiModel,
  type ModelSelection,
  type ProviderAvailability,
  resolveModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { type ChatSettingPage, useChatSetting } from './use-chat-setting';

const NOT_DEFAULT = 'Model selected, but saving it as your default failed';

/**
 * Created outside the hook, so that the default saves of all chats go through one queue, under the
 * single key 'default'.
 */
const defaultSaves = new KeyedQueue();

/** Manages the model of a chat. The last choice is also the default for new chats. */
export function useModelSelection(
  page: ChatSettingPage & { availableProviders: ProviderAvailability },
) {
  const { conversation, setConversation, showError, availableProviders } = page;
  const { preferences, savePreferences } = useUserPreferences();

  const saveAsDefault = async (default_model_selection: ModelSelection) => {
    // The rehearsal model, a simulation without an AI, must not become the default for other chats.
    if (isSimulatedAiModel(default_model_selection, availableProviders)) return;
    await defaultSaves
      .run('default', () => savePreferences({ default_model_selection }))
      .catch((error) => {
        // The empty fallback makes it possible to leave out the colon when there is no reason to
        // show.
        const reason = getFailureMessage(error, '');
        showError(reason ? `${NOT_DEFAULT}: ${reason}` : `${NOT_DEFAULT}.`);
      });
  };

  const conversationModel = conversation?.model_selection;
  const { value, isSaving, choose } = useChatSetting<ModelSelection>({
    ...page,
    stored: resolveModelSelection(
      conversationModel ?? preferences.default_model_selection,
      availableProviders,
      Boolean(conversationModel),
    ),
    isSameValue: isSameModelAndEffort,
    saveAsDefaultForNewChats: saveAsDefault,
    async save(conversationId, selection) {
      const { model_selection } = await cloudApi.updateConversation(conversationId, {
        model_selection: selection,
      });
      // Takes the model from the response, not the requested one. A conversation that is null
      // stays null.
      setConversation((current) => current && { ...current, model_selection });
      // Not awaited, so the save of the chat doesn't wait for the default. If storing the default
      // fails, `saveAsDefault` reports that itself, and the chat keeps its new model.
      void saveAsDefault(resolveModelSelection(model_selection, availableProviders, true));
    },
    defaultErrorMessage: 'Failed to save model. The previous value was restored.',
  });
  return { modelSelection: value, isModelSaving: isSaving, handleModelChange: choose };
}

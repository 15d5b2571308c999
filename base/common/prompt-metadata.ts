/**
 * The properties sent with a prompt besides its text. Each key is the name in requests to the agent runtime; each value
 * is the cloud service's name for it.
 */
const STORED_NAMES = {
  modelSelection: 'model_selection',
  attachmentFilenames: 'attachment_filenames',
  contextPills: 'context_pills',
  defaultCodingExecutor: 'default_coding_executor',
  preparationElapsedMs: 'preparation_elapsed_ms',
  routingExpectedFundingKind: 'routing_expected_funding_kind',
  routingExpectedCredentialProvider: 'routing_expected_credential_provider',
  routingClassifier: 'routing_classifier',
  routingParentDecisionId: 'routing_parent_decision_id',
  retryOfCommandId: 'retry_of_command_id',
} as const;

type StoredNames = typeof STORED_NAMES;
type PromptProperty = keyof StoredNames;

const NAMES = Object.entries(STORED_NAMES) as [PromptProperty, StoredNames[PromptProperty]][];

/** Converts a prompt's properties to the names that the cloud service uses. Leaves out missing properties. */
export const renamePromptPropertiesForCloudService = (
  prompt: { readonly [Name in PromptProperty]?: unknown },
) =>
  Object.fromEntries(
    NAMES.filter(([name]) => prompt[name] !== undefined).map(([name, storedName]) => [
      storedName,
      prompt[name],
    ]),
  );

export const restorePromptPropertyNames = <
  Metadata extends { readonly [Name in StoredNames[PromptProperty]]?: unknown },
>(
  metadata: Metadata,
) =>
  Object.fromEntries(NAMES.map(([name, storedName]) => [name, metadata[storedName]])) as {
    [Name in PromptProperty]: Metadata[StoredNames[Name]];
  };

/**
 * What goes with a prompt besides its text: its name on the way to the agent runtime, and the one under
 * which the service keeps it with the command.
 */
const KEPT_NAMES = {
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

type Names = typeof KEPT_NAMES;
type Fact = keyof Names;

const NAMES = Object.entries(KEPT_NAMES) as [Fact, Names[Fact]][];

/** What is absent stays absent. */
export const metadataOfPrompt = (prompt: { readonly [Name in Fact]?: unknown }) =>
  Object.fromEntries(
    NAMES.filter(([name]) => prompt[name] !== undefined).map(([name, kept]) => [
      kept,
      prompt[name],
    ]),
  );

export const promptOfMetadata = <Metadata extends { readonly [Name in Names[Fact]]?: unknown }>(
  metadata: Metadata,
) =>
  Object.fromEntries(NAMES.map(([name, kept]) => [name, metadata[kept]])) as {
    [Name in Fact]: Metadata[Names[Name]];
  };

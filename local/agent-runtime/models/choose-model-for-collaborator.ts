import { CloudRefusal } from '../cloud/cloud-requests';
import { chooseModel, type ModelAccess } from './choose-model';
import { type ModelSelection, parseModelSelection } from './model';

const encodeHeader = (state: object) => Buffer.from(JSON.stringify(state)).toString('base64url');

/** Asks the cloud service for the available model that suits the prompt best. Returns null if no model is available. */
async function chooseModelByCloudService(
  prompt: string,
  current_selection: ModelSelection,
  { credentials, requests }: ModelAccess,
  signal: AbortSignal,
): Promise<ModelSelection | null> {
  const { providerKeys, machineState } = credentials.current;
  const valid = { validation_status: 'valid' };
  const providers = Object.keys(providerKeys).map((provider) => [provider, valid]);
  try {
    const choice = await requests.json({
      method: 'POST',
      path: '/config/model-routing/local-choice',
      body: { prompt, current_selection },
      headers: {
        'X-Vostrel-Provider-State': encodeHeader(Object.fromEntries(providers)),
        'X-Vostrel-Machine-State': encodeHeader(machineState),
      },
      signal,
    });
    return parseModelSelection(choice.model_selection);
  } catch (error) {
    if (error instanceof CloudRefusal) return null;
    throw error;
  }
}

/** Replaces a selected model that isn't available. */
export async function chooseReplacementModel(
  unavailableModel: ModelSelection,
  prompt: string,
  access: ModelAccess,
  signal: AbortSignal,
): Promise<Awaited<ReturnType<typeof chooseModel>> | null> {
  const replacement = await chooseModelByCloudService(prompt, unavailableModel, access, signal);
  return replacement && chooseModel(replacement, access, signal);
}

/**
 * Chooses the model for a collaborator's prompt. The prompt uses the host's accounts, but the collaborator's window
 * doesn't know which models they offer. If the selected model isn't available, another one is chosen.
 */
export async function chooseHostModelForCollaborator(
  selectedModel: ModelSelection | null,
  prompt: string,
  hostModelAccess: ModelAccess,
  signal: AbortSignal,
): ReturnType<typeof chooseModel> {
  const chosen = await chooseModel(selectedModel, hostModelAccess, signal);
  const isAvailable = !('code' in chosen) && !chosen.rehearsal;
  if (isAvailable || !selectedModel) return chosen;
  const replacement = await chooseReplacementModel(selectedModel, prompt, hostModelAccess, signal);
  return replacement ?? chosen;
}

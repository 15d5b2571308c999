/*
 * Shows an app's environment variables by module and lets the user replace their values or declare
 * new ones. The hook loads the inventory and saves changes, while the tab keeps which dialog is
 * open and for which variable or module. Opening a dialog clears the last save error and, for an
 * online app, starts a check for files that the next version would lack. Both dialogs save through
 * the same function, which closes them only if saving succeeded.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { BusyRing } from '../../../identity/busy-ring';
import { Button, ErrorBanner, Icon } from '../../../kit';
import { useLastNonNullValue } from '../../../kit/use-last-value';
import type {
  EnvironmentInventory,
  EnvironmentModule,
} from '../../../services/cloud/deployments/app-environment';
import { describeFilesLostOnPublish } from '../run-texts';
import { listFilesMissingFromNextVersion } from '../send-workspace';
import { AddEnvironmentVariableDialog } from './add-environment-variable-dialog';
import { EnvironmentVariableRow } from './environment-variable-row';
import { ReplaceEnvironmentValuesDialog } from './replace-environment-values-dialog';
import { type EnvironmentVariablesInputs, useEnvironmentVariables } from './use-app-environment';
import './environment.css';

interface ModuleProps {
  module: EnvironmentModule;
  canChange: boolean;
  /**
   * Gets the variable's name, whereas `onAdd` needs no argument, because the parent has already
   * bound it to the module's service.
   */
  onReplace(name: string): void;
  onAdd(): void;
}

function ModuleSection({ module, canChange, onReplace, onAdd }: ModuleProps) {
  const { service, variables } = module;
  // With A and C configured and B not, the heading reads 2/3.
  const configured = variables.filter((variable) => variable.configured).length;
  return (
    <section aria-label={service.toUpperCase()} className="environment-module">
      <h4>
        {service.toUpperCase()}
        <span>
          {configured}/{variables.length} Configured
        </span>
      </h4>
      <ul>
        {variables.map((variable) => (
          <EnvironmentVariableRow
            key={variable.name}
            variable={variable}
            onReplace={canChange ? () => onReplace(variable.name) : null}
          />
        ))}
      </ul>
      {canChange && (
        <Button variant="ghost" size="sm" className="environment-module__add" onClick={onAdd}>
          <Icon icon={Plus} />
          Add Variable
        </Button>
      )}
    </section>
  );
}

interface NotesProps {
  inventory: EnvironmentInventory;
  isOnline: boolean;
  /**
   * Set when a save started a deployment, and reset by the next successful load.
   */
  isQueued: boolean;
  /**
   * Whether values were changed while the published app was offline. They take effect the next time it is published.
   */
  isKept: boolean;
}

/** Explains which version of the environment values is in use, and when new ones take effect. */
function Notes({ inventory, isOnline, isQueued, isKept }: NotesProps) {
  // The candidate version contains new environment values that haven't been used in a successful deployment yet.
  const { verifiedVersion = 'unavailable', unverifiedCandidateVersion: candidate } = inventory;
  // The offline note depends on `isOnline` alone, but a queued update hides the candidate warning,
  // since a new run is already on its way.
  return (
    <>
      <h3>Verified Environment</h3>
      <p>Version {verifiedVersion} · Values are never displayed</p>
      {!isOnline && (
        <ErrorBanner
          tone="info"
          title={
            isKept
              ? 'Saved for the next publish. The app stays offline until then.'
              : 'The app is offline. Changes to its environment variables take effect the next time you publish it.'
          }
        />
      )}
      {isQueued && (
        <ErrorBanner
          tone="info"
          title={`Environment update queued. Version ${verifiedVersion} remains verified until the new run is live.`}
        />
      )}
      {candidate !== undefined && !isQueued && (
        <ErrorBanner
          tone="warning"
          title={`Candidate version ${candidate} is not verified and may be runtime-visible. Correct any implicated values, then publish again.`}
        />
      )}
    </>
  );
}

const UNKNOWN_LOSS =
  'Vostrel could not check whether the published app created files that won’t be available in the new version.';

/** The environment variables of an app that is online, or was online before. */
export function PublishEnvironmentTab({
  canChange,
  isOnline,
  ...props
}: EnvironmentVariablesInputs & { canChange: boolean; isOnline: boolean }) {
  const environment = useEnvironmentVariables(props);
  const { inventory, isLoading, loadError, isQueued, isKept, isSaving, saveError, save } =
    environment;
  // These two hold both whether a dialog is open and what it is about: null means closed.
  const [replaced, setReplaced] = useState<string | null>(null);
  const [extended, setExtended] = useState<string | null>(null);
  // Closing sets the state back to null. The dialogs get the last name or service instead, so it
  // doesn't vanish in the render that closes them.
  const lastReplaced = useLastNonNullValue(replaced);
  const lastExtended = useLastNonNullValue(extended);
  const [loss, setLoss] = useState('');
  // Doesn't wait for the check, so the dialog opens at once and the text about lost files appears
  // when the answer arrives. An offline app skips the check, because saving doesn't publish it.
  const prepareDialog = () => {
    environment.clearSaveError();
    if (!isOnline) return;
    listFilesMissingFromNextVersion(props.projectId).then(
      (fileNames) => setLoss(describeFilesLostOnPublish(fileNames)),
      () => setLoss(UNKNOWN_LOSS),
    );
  };

  // A failed reload leaves the old inventory in place, so this banner can stand alone or above the
  // modules. The arrow function calls `load` without arguments, because its first parameter is an
  // abort signal, not a click event.
  const failure = loadError && (
    <ErrorBanner
      title="Environment unavailable"
      description={loadError}
      action={{ label: 'Reload', size: 'sm', onClick: () => void environment.load() }}
    />
  );
  // Hooks must stay above this early return, because React needs the same hooks in the same order
  // on each render.
  if (!inventory) {
    const progress = isLoading && (
      <p role="status" className="publish-environment__loading">
        <BusyRing />
        Loading environment…
      </p>
    );
    return failure || progress;
  }

  // Resets both, so the dialogs can share the functions below without knowing which one is open.
  const close = () => {
    setReplaced(null);
    setExtended(null);
  };
  // `save` returns false if another save is running, the verified version is unknown or the
  // request fails. The dialog then stays open with what the user typed.
  const saveAndClose = async (change: Parameters<typeof save>[0]) => {
    const isSaved = await save(change);
    if (isSaved) close();
  };
  // Ignores attempts to dismiss the dialog during a save, so an error still has a place to appear.
  const closeDialog = (isOpen: boolean) => {
    if (!isOpen && !isSaving) close();
  };
  // Shared by both dialogs. The loss text is dropped for an offline app, because a check made
  // while it was online may have left one behind.
  const state = {
    isOnline,
    loss: isOnline ? loss : '',
    busy: isSaving,
    error: saveError,
    onOpenChange: closeDialog,
  };
  const { modules } = inventory;
  return (
    <>
      {failure}
      <Notes {...{ inventory, isOnline, isQueued, isKept }} />
      {modules.map((module) => (
        <ModuleSection
          key={module.service}
          module={module}
          canChange={canChange}
          onReplace={(name) => {
            prepareDialog();
            setReplaced(name);
          }}
          onAdd={() => {
            prepareDialog();
            setExtended(module.service);
          }}
        />
      ))}
      {modules.length === 0 && <p>No environment variables are required.</p>}
      <ReplaceEnvironmentValuesDialog
        {...state}
        open={replaced !== null}
        inventory={inventory}
        initialName={lastReplaced}
        submit={(values) => saveAndClose({ values, additions: [] })}
      />
      <AddEnvironmentVariableDialog
        {...state}
        open={extended !== null}
        service={lastExtended}
        existingNames={modules.flatMap(({ variables }) => variables.map(({ name }) => name))}
        submit={(name, value) => {
          // A new variable needs its declaration and its value. For X in the service app, this
          // sends `additions: [{ service: 'app', name: 'X' }]` and `values: { X: … }`. Values are
          // keyed by name alone, which is why `existingNames` covers the modules together.
          const additions = extended ? [{ service: extended, name }] : [];
          return saveAndClose({ values: { [name]: value }, additions });
        }}
      />
    </>
  );
}

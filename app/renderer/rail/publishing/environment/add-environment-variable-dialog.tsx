/*
 * Collects the name and value of a new environment variable and passes them to `submit`. The name
 * is checked again on each render, and the form can be submitted only with a known service, an
 * acceptable name and a value that isn't empty. The layout, the busy state and the error of the
 * last save are left to the shared form.
 */
import { useState } from 'react';
import { Field, Input } from '../../../kit';
import {
  EnvironmentDialog,
  type EnvironmentDialogState,
  EnvironmentVariablesForm,
  OFFLINE_NOTE,
} from './environment-dialog';
import { getVariableNameError } from './variable-name';
import { SecretField } from './write-only-field';

/**
 * If `service` is null, the form still appears, but it speaks of “this service” and can't be
 * submitted.
 */
interface AddEnvironmentVariableDialogProps extends EnvironmentDialogState {
  /** The part of the app that will read the variable. */
  service: string | null;
  existingNames: readonly string[];
  submit(name: string, value: string): void;
}

/**
 * The typed text is state of this component rather than of the dialog around it, so it is lost as
 * soon as the dialog's content is unmounted.
 */
function AddForm({ service, existingNames, submit, ...dialog }: AddEnvironmentVariableDialogProps) {
  const [typed, setTyped] = useState('');
  const [value, setValue] = useState('');
  // The input keeps the spaces that the user types, but the check and `submit` get the name
  // without those around it. The value is passed on exactly as typed.
  const name = typed.trim();
  const error = getVariableNameError(name, existingNames);
  return (
    <EnvironmentVariablesForm
      {...dialog}
      title="Add environment variable"
      description={`Add a user-supplied variable to ${service ?? 'this service'}. Its value is write-only and will never be displayed.`}
      note={
        dialog.isOnline
          ? 'Adding a variable updates the publish configuration, rebuilds, and publishes the app again.'
          : OFFLINE_NOTE
      }
      submitLabel={dialog.isOnline ? 'Add and publish' : 'Add'}
      canSubmit={service !== null && name !== '' && !error && value !== ''}
      onSubmit={() => submit(name, value)}
    >
      <Field label="Variable name" error={error && <span role="alert">{error}</span>}>
        <Input
          value={typed}
          placeholder="VARIABLE_NAME"
          maxLength={256}
          autoCapitalize="none"
          autoComplete="off"
          spellCheck={false}
          disabled={dialog.busy}
          autoFocus
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <SecretField
        title="Value"
        label={`Value for ${name || 'new environment variable'}`}
        placeholder="Enter value"
        value={value}
        disabled={dialog.busy}
        onChange={setValue}
      />
    </EnvironmentVariablesForm>
  );
}

/** Adds an environment variable to a published app. */
export const AddEnvironmentVariableDialog = (props: AddEnvironmentVariableDialogProps) => (
  <EnvironmentDialog {...props}>
    <AddForm {...props} />
  </EnvironmentDialog>
);

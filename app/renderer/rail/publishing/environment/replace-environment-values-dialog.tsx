/*
 * Lets the user enter new values for several variables at once and submits the ones that were
 * filled in. The typed values live in the inner form's state, inside the dialog, and the caller
 * does the saving through `submit`. Whether the app is online changes the note and the button
 * label, not the submitted data.
 */
import { useState } from 'react';
import type { EnvironmentInventory } from '../../../services/cloud/deployments/app-environment';
import {
  EnvironmentDialog,
  type EnvironmentDialogState,
  EnvironmentVariablesForm,
  OFFLINE_NOTE,
} from './environment-dialog';
import { SecretField } from './write-only-field';

interface ReplaceEnvironmentValuesDialogProps extends EnvironmentDialogState {
  inventory: EnvironmentInventory;
  /**
   * The variable whose field gets the focus. The other replaceable ones are listed too.
   */
  initialName: string | null;
  submit(values: Record<string, string>): void;
}

function ReplaceForm({
  inventory,
  initialName,
  submit,
  ...dialog
}: ReplaceEnvironmentValuesDialogProps) {
  const [values, setValues] = useState<Record<string, string>>({});
  // A field that was filled and then cleared leaves an empty string, which means "keep the current
  // value". So `{ A: '', B: 'key' }` submits `{ B: 'key' }`, and with nothing left the form can't
  // be submitted.
  const enteredValues = Object.fromEntries(
    Object.entries(values).filter(([_name, value]) => value !== ''),
  );
  // Variables from other sources get no field here, even if the inventory lists them.
  const replaceable = inventory.modules
    .flatMap(({ variables }) => variables)
    .filter(({ source }) => source === 'user');
  return (
    <EnvironmentVariablesForm
      {...dialog}
      title="Replace environment values"
      description="Stored values are never read back or prefilled. Leave a field blank to keep its current value."
      note={
        dialog.isOnline ? 'Saving environment changes will publish your app again.' : OFFLINE_NOTE
      }
      submitLabel={dialog.isOnline ? 'Save and publish' : 'Save'}
      canSubmit={Object.keys(enteredValues).length > 0}
      onSubmit={() => submit(enteredValues)}
    >
      {replaceable.map(({ name }) => (
        <SecretField
          key={name}
          title={<code>{name}</code>}
          label={`New value for ${name}`}
          placeholder="Enter replacement"
          value={values[name] ?? ''}
          disabled={dialog.busy}
          autoFocus={name === initialName}
          onChange={(value) => setValues((others) => ({ ...others, [name]: value }))}
        />
      ))}
    </EnvironmentVariablesForm>
  );
}

/** Replaces the values of environment variables that the app already has. */
export const ReplaceEnvironmentValuesDialog = (props: ReplaceEnvironmentValuesDialogProps) => (
  <EnvironmentDialog {...props}>
    <ReplaceForm {...props} />
  </EnvironmentDialog>
);

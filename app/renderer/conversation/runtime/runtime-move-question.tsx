/*
 * Shows a card that explains the return from the cloud and runs the move when the user agrees. The
 * caller supplies the move as request.confirm and removes the card in onClose. The card closes
 * only after the move has succeeded; after a failure it stays, shows the reason and lets the user
 * try again.
 */
import { useId, useState } from 'react';
import { Button, Card, CardContent, CardDescription, CardTitle } from '../../kit';
import './runtime-move-question.css';

export interface RuntimeMoveRequest {
  direction: 'local';
  /**
   * Has to reject if the move fails, because any fulfilled promise closes the card. Its value is
   * ignored.
   */
  confirm(): Promise<unknown>;
}

interface RuntimeMoveQuestionProps {
  request: RuntimeMoveRequest;
  onClose(): void;
}

/** Asks the user for confirmation before a chat returns from the cloud. */
export function RuntimeMoveQuestion({ request, onClose }: RuntimeMoveQuestionProps) {
  const titleId = useId();
  // Disables both buttons, so a move can't be started twice and the card can't be dismissed by
  // "Stay in Cloud" while it runs.
  const [isMoving, setMoving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);

  async function move() {
    setMoving(true);
    // Removes the message of an earlier attempt, so it isn't shown next to "Saving changes…".
    setFailure(null);
    try {
      await request.confirm();
      onClose();
    } catch (error) {
      // Anything can be thrown, and destructuring null or undefined would itself throw, hence the
      // empty object.
      const { message } = (error ?? {}) as Partial<Error>;
      // An empty message also gets the default text, since an alert without words would not be
      // rendered.
      setFailure(message || 'The move failed. Your current workspace is retained.');
    } finally {
      // Runs after a failure too; otherwise the buttons would stay disabled and no second attempt
      // would be possible.
      setMoving(false);
    }
  }

  return (
    <section aria-labelledby={titleId}>
      <Card className="runtime-move-question">
        <CardTitle id={titleId}>Save changes and continue in Local?</CardTitle>
        <CardDescription>
          We’ll commit your non-ignored changes to a dedicated branch with your selected Git
          provider, then reopen this chat in Local. Project secrets and ignored configuration
          transfer encrypted automatically, with conflict checks.
        </CardDescription>
        <CardContent>
          <ul aria-label="What happens next">
            <li>Dedicated branch</li>
            <li>Encrypted secrets and conflict checks</li>
          </ul>
          {failure && (
            <p role="alert" className="runtime-move-question__failure">
              {failure}
            </p>
          )}
          <div className="runtime-move-question__answers">
            <Button disabled={isMoving} onClick={() => void move()}>
              {isMoving ? 'Saving changes…' : 'Save and continue in Local'}
            </Button>
            <Button variant="outline" disabled={isMoving} onClick={onClose}>
              Stay in Cloud
            </Button>
          </div>
        </CardContent>
      </Card>
    </section>
  );
}

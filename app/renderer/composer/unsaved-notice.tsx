import { useCanSaveUnsentTexts } from '../services/kept-texts/use-are-texts-saved';

/** A warning below the composer that drafts aren't being saved, so that a crash would lose them. */
export const UnsavedDraftsNotice = () =>
  useCanSaveUnsentTexts() ? null : (
    <p role="status" className="u-prompt__unsaved">
      Drafts aren’t being saved. This computer’s disk may be full.
    </p>
  );

import { useAreTextsSaved } from '../services/kept-texts/use-are-texts-saved';

/** The line under the composer that tells when a crash would take what is written there. */
export const UnsavedNotice = () =>
  useAreTextsSaved() ? null : (
    <p role="status" className="u-prompt__unsaved">
      Drafts aren’t being saved. This computer’s disk may be full.
    </p>
  );

/** A dot that indicates that an agent is waiting for an answer in a project or chat that isn't shown. */
export const PendingQuestionDot = ({ label }: { label: string }) => (
  <span
    role="img"
    aria-label={label}
    title={label}
    className="attention-dot attention-dot--yellow"
  />
);

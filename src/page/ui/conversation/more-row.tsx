/** The last row of a list that shows only its beginning. */
export function MoreRow({ text, onClick }: { text: string; onClick: () => void }) {
  return (
    <li>
      <button type="button" class="row more" data-stop tabIndex={-1} onClick={onClick}>
        <span />
        {text}
      </button>
    </li>
  );
}

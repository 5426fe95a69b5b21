import type { Suggestion } from "./completion.ts";
import { texts } from "./texts.ts";

interface ListProps {
  id: string;
  suggestions: readonly Suggestion[];
  chosen: number;
  take: (suggestion: Suggestion) => void;
}

/** Not reachable with Tab, since the focus stays in the text field. */
export function SuggestionList({ id, suggestions, chosen, take }: ListProps) {
  return (
    <div id={id} class="suggestions" role="listbox" aria-label={texts.suggestions()}>
      {suggestions.map((suggestion, index) => (
        <div
          key={suggestion.reference?.id ?? suggestion.insert}
          id={`${id}-${index}`}
          role="option"
          tabIndex={-1}
          aria-selected={index === chosen}
          onPointerDown={(event) => {
            // Keeps the focus in the text field.
            event.preventDefault();
            take(suggestion);
          }}
        >
          <span class="cut">{suggestion.label}</span>
          <span class="cut faint">{suggestion.detail}</span>
        </div>
      ))}
    </div>
  );
}

import type { Suggestion } from "./completion.ts";
import { texts } from "./texts.ts";

interface ListProps {
  id: string;
  suggestions: readonly Suggestion[];
  chosen: number;
  take: (suggestion: Suggestion) => void;
}

/** Stays out of the Tab order: the keys go to the text field all the while. */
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
            // Pressing must not take the focus from the text.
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

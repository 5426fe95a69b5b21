import type { ComponentType } from "preact";
import { useEffect, useState } from "preact/hooks";

interface LoadedProps<Props> {
  load: () => Promise<{ default: ComponentType<Props> }>;
  props: Props;
}

/** Draws a component whose code starts only when somebody opens it. */
export function Loaded<Props extends object>({ load, props }: LoadedProps<Props>) {
  const [loaded, setLoaded] = useState<{ default: ComponentType<Props> }>();
  useEffect(() => {
    void load().then(setLoaded);
  }, [load]);
  if (!loaded) return null;
  const Component = loaded.default;
  return <Component {...props} />;
}

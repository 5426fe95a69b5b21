/*
 * Loads the plugin settings and chooses between three pages: the list, the install page and one
 * plugin's page. A single piece of state, open, holds the choice, and the pages change it through
 * callbacks. The settings come from the shared state of the host, so the pages are drawn from the
 * same snapshot.
 */
import { useEffect, useState } from "preact/hooks";
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { InstallPage } from "./install-page.tsx";
import { PluginList } from "./plugin-list.tsx";
import { PluginPage } from "./plugin-page.tsx";
import { isHere, pluginState } from "./state.ts";
import { texts } from "./texts.ts";
import "./plugins.css";

/** Installs plugins, and decides which of their programs may run. */
export default function Plugins() {
  const state = pluginState(useWorkbench().host);
  const { run, problem } = useAction();
  /** A plugin's id, or INSTALL for the list of plugins that can be installed. */
  const [open, setOpen] = useState<string>();
  const read = () => run(state.read);
  // The void keeps the promise from being returned, since an effect's return value is taken for
  // its cleanup function.
  useEffect(() => void read(), []);

  const settings = state.settings.value;
  if (!settings) {
    if (!problem) return null;
    return (
      <div class="plugins">
        <h1>{texts.title()}</h1>
        <Failure message={problem} />
        <div class="actions last">
          <button type="button" class="button quiet" onClick={read}>
            {texts.tryAgain()}
          </button>
        </div>
      </div>
    );
  }
  const close = () => setOpen(undefined);
  // Looked up again on each render, so an id that is no longer among the plugins here leads back
  // to the list.
  const plugin = settings.plugins.find((known) => known.id === open && isHere(known));
  // The key changes with open, so each page starts with fresh component state.
  return (
    <div class="plugins" key={open}>
      {open === INSTALL ? (
        <InstallPage offers={settings.plugins} installed={setOpen} close={close} />
      ) : plugin ? (
        <PluginPage plugin={plugin} renamed={setOpen} close={close} />
      ) : (
        <PluginList settings={settings} open={setOpen} install={() => setOpen(INSTALL)} />
      )}
    </div>
  );
}

/** Ids of plugins have another form. */
const INSTALL = "install";

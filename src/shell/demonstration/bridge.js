// The page bridge script, which runs before the page's own scripts and gets `port`.
globalThis.port = port;
globalThis.bootstrap = port.ask("bootstrap");

/** The name of the folder that contains the folders of sessions without a project. */
export const PROJECTLESS_DIRECTORY = "projectless-sessions";

const PROJECTLESS = new RegExp(`[/\\\\]${PROJECTLESS_DIRECTORY}[/\\\\][0-9a-f]{64}$`);

/** Whether the host created this folder for a session without a project; its name means nothing to a person. */
export const isProjectless = (folder: string) => PROJECTLESS.test(folder);

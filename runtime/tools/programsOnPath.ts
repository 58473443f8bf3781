import { stat } from "node:fs/promises";
import { extname, isAbsolute, join } from "node:path";

const USUAL_ENDINGS = ".COM;.EXE;.BAT;.CMD";

/**
 * The programs of this name on the search path of Windows, in the order of the path. Windows itself would look into the
 * working folder first, where a program that a customer has sent may lie.
 */
export async function programsOnPath(name: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  const variable = (wanted: string) => Object.entries(env).find(([key]) => key.toUpperCase() === wanted)?.[1];
  const endings = (variable("PATHEXT") || USUAL_ENDINGS).toLowerCase().split(";");
  const names = endings.includes(extname(name).toLowerCase()) ? [name] : endings.map((end) => name + end);
  const folders = (variable("PATH") ?? "").split(";").map((folder) => folder.replaceAll('"', ""));
  const places = folders.filter(isAbsolute).flatMap((folder) => names.map((file) => join(folder, file)));
  const areFiles = await Promise.all(
    places.map((place) =>
      stat(place).then(
        (found) => found.isFile(),
        () => false,
      ),
    ),
  );
  return places.filter((_, at) => areFiles[at]);
}

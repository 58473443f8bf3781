import { answerAside } from "../aside/runAside.ts";
import { searchFiles } from "./searchFiles.ts";

answerAside(searchFiles);
